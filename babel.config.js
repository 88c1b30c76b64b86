module.exports = api => {
  const isWeb = api.caller(caller => caller?.platform === 'web');
  return {
    // The preset would add the plugin itself, with the text of every animation for another script engine, which
    // a page doesn't have.
    presets: [['babel-preset-expo', { worklets: !isWeb }]],
    plugins: isWeb ? [['react-native-worklets/plugin', { omitNativeOnlyData: true }]] : [],
  };
};
