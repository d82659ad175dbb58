/** Proposals that do the same thing are shown, accepted and rejected as one. */
import { isRecord } from '#shared/isRecord.ts';
import type { TailorChange, TailorCheck } from '#shared/schemas/tailoring.ts';
import { firstAnchorId, inlineText } from '#renderer/chat/model/changes/documentOperations.ts';
import type { TailorSuggestion } from '../proposals/tailorSuggestions.ts';

/**
 * metCheckIds is a subset of checkIds. Accepting passes only the met ones.
 */
export interface TailorChangeGroup {
  sig: string;
  change: TailorChange;
  checkIds: string[];
  /** Those whose proposals say what `change` says. The others' text is not applied, so they stay open. */
  metCheckIds: string[];
}

/**
 * Turns anything that is not a list into an empty one and drops entries that are not records.
 */
const recordsOf = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);

/**
 * Compares text by its words in any script: "data  security!" and "Data Security" both become
 * "data security".
 */
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/**
 * The first operation that yields a key decides. An insertion without a usable heading is passed
 * over, and with no key at all the check's own id keeps the change in a group apart.
 */
function changeSignature({ operations, checkId }: TailorChange): string {
  for (const { op, id, ids, blocks } of operations) {
    if (op === 'update_block' && typeof id === 'string') return `update:${id}`;
    if (op === 'replace_blocks' && Array.isArray(ids)) return `replace:${ids.join(',')}`;
    if (op !== 'insert_blocks') continue;
    const title = wordsOf(inlineText(recordsOf(blocks).find(({ type }) => type === 'heading')?.content));
    if (title !== '') return `section:${title}`;
  }
  return `check:${checkId}`;
}

const anchorFromChange = ({ operations }: TailorChange) => firstAnchorId(operations);

/**
 * An operation without blocks is treated as one block holding its content. Removals yield no text,
 * so the summary stands in.
 */
export function previewFromChange({ operations, summary }: TailorChange): string {
  const lines = operations
    .flatMap(({ blocks, content }) => recordsOf(blocks ?? [{ content }]))
    .flatMap(({ type, content }) => {
      const text = inlineText(content);
      return text === '' ? [] : [type === 'heading' ? `## ${text}` : text];
    });
  return lines.join('\n') || summary;
}

/**
 * Returns a new array and leaves the given one alone, so it works as a state updater and as a
 * reducer.
 */
export function withChange(groups: TailorChangeGroup[], change: TailorChange): TailorChangeGroup[] {
  const sig = changeSignature(change);
  const known = groups.find((group) => group.sig === sig);
  const own = [change.checkId, ...(change.checkIds ?? [])];
  if (!known) return [...groups, { sig, change, checkIds: own, metCheckIds: own }];
  // Only the first verified change takes over; a later verified one does not displace it.
  const isBetter = change.verification === 'verified' && known.change.verification !== 'verified';
  const checkIds = [...new Set([...known.checkIds, ...own])];
  // Must compare with the change held so far. If the words differ and the new change takes over,
  // earlier checks are no longer met.
  const saysTheSame = wordsOf(previewFromChange(change)) === wordsOf(previewFromChange(known.change));
  let { metCheckIds } = known;
  if (saysTheSame) metCheckIds = [...new Set([...metCheckIds, ...own])];
  else if (isBetter) metCheckIds = own;
  // Replaces the group in place, so the order on screen does not jump.
  return groups.with(groups.indexOf(known), {
    sig,
    change: isBetter ? change : known.change,
    checkIds,
    metCheckIds,
  });
}

/**
 * Names only the checks that the shown text meets.
 */
export function suggestionOf(
  { sig, change, metCheckIds }: TailorChangeGroup,
  checks: TailorCheck[],
): TailorSuggestion {
  const labels = checks.filter(({ id }) => metCheckIds.includes(id)).map(({ label }) => label);
  const [first] = change.operations;
  return {
    anchorId: anchorFromChange(change),
    // New text stands where it will be; a rewrite stands above what it replaces.
    placement:
      first?.op === 'insert_blocks' && first.referenceId && first.placement !== 'before' ? 'after' : 'before',
    props: {
      sig,
      labels: labels.join(', '),
      verification: change.verification,
      preview: previewFromChange(change),
    },
  };
}
