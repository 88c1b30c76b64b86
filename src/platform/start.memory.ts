export const fake = { reset() {} };

export async function start({ meanwhile = () => {} }: { meanwhile?(): void }): Promise<void> {
  meanwhile();
}
