import type { Block } from './schema.ts';

/** The number that the editor shows before each of some neighbours; undefined for all but the items of a numbered list. */
export function listNumbers(blocks: Block[]): (number | undefined)[] {
  let last: number | undefined;
  return blocks.map(({ type, props }) => {
    const first = typeof props.start === 'number' && props.start > 0 ? props.start : 1;
    last = type === 'numberedListItem' ? (last === undefined ? first : last + 1) : undefined;
    return last;
  });
}
