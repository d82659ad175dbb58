const TOKENS =
  /(?<text>"(?:[^"]|"")*")|(?<number>(?:\d[\d.]*|\.\d+)(?:e[+-]?\d+)?)|(?<name>[\p{L}_][\p{L}\p{N}_]*(?:\.[\p{L}\p{N}_]+)*)(?<call>\s*\()?/giu;

export interface NormalizedFormula {
  /** What the formula parser reads. */
  formula: string;
  /** From alias to the name that it stands for, in order of first appearance. */
  aliases: Record<string, string>;
  /** In order of appearance, upper-cased, repeats kept. */
  functions: string[];
}

/** Makes an expression over field names readable for a spreadsheet parser, which knows no dotted names. */
export function normalizeFormula(expression: string): NormalizedFormula {
  const functions: string[] = [];
  const aliasOf = new Map<string, string>();

  const formula = expression
    .trimStart()
    .replace(/^=/, '')
    .replaceAll(TOKENS, (whole, ...rest) => {
      const { name, call } = rest.at(-1) as { name?: string; call?: string };
      if (name === undefined) return whole;
      if (call !== undefined) {
        functions.push(name.toUpperCase());
        return `${name.toUpperCase()}(`;
      }
      if (/^(?:true|false)$/i.test(name)) return name.toUpperCase();
      const alias = aliasOf.get(name) ?? `FORMVAR${aliasOf.size}`;
      aliasOf.set(name, alias);
      return alias;
    });

  return {
    // Two columns multiplied inside a sum are paired row by row.
    formula: formula.replaceAll(/\bSUM\(\s*(FORMVAR\d+)\s*\*\s*(FORMVAR\d+)\s*\)/g, 'SUMPRODUCT($1,$2)'),
    aliases: Object.fromEntries([...aliasOf].map(([name, alias]) => [alias, name])),
    functions,
  };
}
