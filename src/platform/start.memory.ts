export const fake = { reset() {} };

export async function start(meanwhile = () => {}): Promise<void> {
  meanwhile();
}
