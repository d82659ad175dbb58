/*
 * Makes the card for calls whose wording is written down in `serverActs` or `builtInActs`.
 * `presentKnownAct` finds the entry by tool name, lets it read the call through `callToTell`, and
 * hands words and facts to `requestCard`. Without an entry it gives undefined.
 */
import { textOf } from '../isRecord.ts';
import { oneLine } from '../oneLine.ts';
import { bareToolName } from '../toolNames.ts';
import { approvalArgAt } from './approvalArgs.ts';
import { factsOf, namesOf } from './approvalFacts.ts';
import { requestCard, type ApprovalPresentationInput, type Presenter } from './approvalPresentation.ts';
import { builtInActs } from './builtInActs.ts';
import type { CallToTell } from './knownAct.ts';
import { serverActs } from './serverActs.ts';

const MAX_QUOTED_CHARS = 80;

function callToTell({ args, known }: ApprovalPresentationInput): CallToTell {
  return {
    args,
    quote(...path) {
      const text = oneLine(textOf(approvalArgAt(args, path)) ?? '');
      const isLong = text.length > MAX_QUOTED_CHARS;
      // 80 characters stay whole; of 81 the first 79 are kept and the ellipsis makes 80.
      return (isLong ? `${text.slice(0, MAX_QUOTED_CHARS - 1).trimEnd()}…` : text) || undefined;
    },
    name: (...path) => namesOf(approvalArgAt(args, path), known),
  };
}

/** Of Tavrin's own tools and servers only: another one may call anything by these names. */
export const presentKnownAct: Presenter = (input) => {
  const { toolName, integrationId, args, known } = input;
  const tool = bareToolName(toolName);
  const acts = (integrationId ? serverActs[integrationId] : tool === toolName && builtInActs) || {};
  // Keeps a tool named like an inherited member, such as `toString`, from finding one.
  const entry = Object.hasOwn(acts, tool) ? acts[tool] : undefined;
  const call = callToTell(input);
  const act = typeof entry === 'function' ? entry(call) : entry;
  if (!act) return undefined;

  const told = (value: typeof act.title) => (typeof value === 'function' ? value(call) : value);
  const facts = factsOf(args, known, act);
  // `splice` also takes the words out of `facts`, so this must run before the list below is built,
  // where they come last.
  const words = facts.at(-1)?.path?.at(-1) === act.words ? facts.splice(-1) : [];
  return requestCard(input, {
    title: told(act.title),
    consequence: told(act.does),
    confirmLabel: told(act.confirm),
    ...(act.place && { place: act.place }),
    facts: [...facts, ...(act.tells?.(call) ?? []), ...(known?.about ?? []), ...words],
  });
};
