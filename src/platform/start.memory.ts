export const fake = { reset() {} };

export async function start(): Promise<void> {}
