/** What a column of a dataset holds, for people. */
export function columnKind(duckType: string): string {
  if (/^(?:DATE|TIME)/i.test(duckType)) return 'Date';
  if (/INT(?!ERVAL)|DECIMAL|DOUBLE|FLOAT|REAL|NUMERIC/i.test(duckType)) return 'Number';
  return /^BOOL/i.test(duckType) ? 'Yes or no' : 'Text';
}
