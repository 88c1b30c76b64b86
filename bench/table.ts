/** Prints one table; the keys of the first row head its columns. Numbers stand right, words left. */
export function table(title: string, rows: Record<string, string | number>[]): void {
  const heads = Object.keys(rows[0] ?? {});
  const lines = [heads, ...rows.map(row => heads.map(head => String(row[head])))];
  const widths = heads.map((_, column) => Math.max(...lines.map(line => line[column].length)));
  const isNumber = heads.map(head => rows.every(row => /^[\d.,\s%×–-]+( \w+)?$/.test(String(row[head]))));
  const draw = (line: string[]) =>
    line
      .map((cell, k) => (isNumber[k] ? cell.padStart(widths[k]) : cell.padEnd(widths[k])))
      .join('   ')
      .trimEnd();
  console.log(`\n${title}\n`);
  console.log(`  ${draw(lines[0])}`);
  console.log(`  ${widths.map(width => '─'.repeat(width)).join('───')}`);
  for (const line of lines.slice(1)) console.log(`  ${draw(line)}`);
}
