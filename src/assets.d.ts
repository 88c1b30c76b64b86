/** What the bundler gives for a packaged picture; `assetFile` knows what to do with it. */
declare module '*.png' {
  const asset: unknown;
  export default asset;
}
