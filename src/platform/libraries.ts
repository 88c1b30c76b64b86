/** Test pages hold only what they test. The app's bundler takes the file for the web beside this one. */
export function loadLibraries(): void {}
