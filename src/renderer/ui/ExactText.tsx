import { Fragment, type ReactNode } from 'react';

/** Whatever shows nothing, with the marks and fillers that are no blanks by name. */
const BLANKS = /[\s\p{Default_Ignorable_Code_Point}\u2800]{4,}/gu;
const MOST_EMPTY_LINES = 3;
const MOST_IN_LINE = 80;

function gapOf(blanks: string): string | undefined {
  const emptyLines = blanks.split('\n').length - 2;
  if (emptyLines > MOST_EMPTY_LINES) return `${emptyLines} empty lines`;
  return blanks.length > MOST_IN_LINE ? `${blanks.length} blanks` : undefined;
}

/**
 * A text as it is, to be approved. Only where nothing shows for long is that told in its place: what comes after it
 * would stand where nobody looks.
 */
export function ExactText({ children: text }: { children: string }): ReactNode {
  const gaps = [...text.matchAll(BLANKS)].flatMap(([blanks], index, all) => {
    const told = gapOf(blanks);
    return told ? [{ told, from: all[index]?.index ?? 0, length: blanks.length }] : [];
  });
  if (gaps.length === 0) return text;
  return (
    <>
      {gaps.map(({ told, from }, index) => {
        const { from: start = 0, length = 0 } = gaps[index - 1] ?? {};
        return (
          <Fragment key={from}>
            {text.slice(start + length, from)}
            <span className="my-1 block font-sans text-small text-needs-ink">({told})</span>
          </Fragment>
        );
      })}
      {text.slice((gaps.at(-1)?.from ?? 0) + (gaps.at(-1)?.length ?? 0))}
    </>
  );
}
