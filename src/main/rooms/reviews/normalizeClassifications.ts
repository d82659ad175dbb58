/*
 * Turns the classifications that an agent offers into the items a session can keep, or throws with
 * words that tell the agent how to correct them. Each offer is parsed, given the facts from the
 * run's trace and a screened action, and may then be cleared because its mail is claimed
 * elsewhere. Cleared items lose their card, while items that need the owner must name a card of
 * this program that is about them. What the session already holds for an item matters: placed work
 * keeps its place, and an action that has begun is not replaced. Nothing is returned until every
 * offer has passed.
 */
import { blockingClaim, claimOwnerName } from '#main/email/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { GmailFacts } from '#shared/email/gmailSnapshot.ts';
import {
  programWorkClassificationSchema,
  type ProgramWorkClassification as Item,
  type ProgramWorkClassificationInput,
  type ProgramWorkLineAction,
  type ProgramWorkSession,
  type RoomResult,
} from '#shared/rooms/index.ts';
import type { RoomRecord } from '../cards/store/records.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { resultsById } from './deliverables.ts';
import { clipLine } from './rules/texts.ts';
import { LINE_ACTION_TOOLS, lineActionInput, screenProposedActions } from './screenProposedActions.ts';

/** The boundary between what an agent says of its source, perhaps misled by it, and what is stored. */

const log = createLogger('room-reviews');
const MAX_GIST = 160;

/** What the run's own trace shows. */
export interface ItemEvidence {
  /** By source item. */
  sourceFacts?: ReadonlyMap<string, GmailFacts> | undefined;
  /** By card: the source ids that it was published for. */
  publishedCards?: ReadonlyMap<string, readonly string[]> | undefined;
}

/** From reason key to bucket. Empty: every reason is accepted. */
type AllowedReasons = ReadonlyMap<string, Item['disposition']>;

/**
 * Looked up once for the batch and handed to the helpers, so all its items are judged by the same
 * reasons.
 */
interface Room {
  workspaceId: string;
  programId: string;
  reasons: AllowedReasons;
}

/** Refuses the whole list at its first faulty item, in words for the agent. */
export function normalizeClassifications(
  workspaceId: string,
  session: ProgramWorkSession,
  raw: readonly ProgramWorkClassificationInput[],
  { sourceFacts, publishedCards }: ItemEvidence,
): Item[] {
  const { programId } = session;
  const program = localProgramDefinition(workspaceId, programId);
  if (!program) throw new Error('Program not found');
  // Without a work contract this is an empty map, which switches the reason checks off.
  const reasons = new Map(program.workContract?.dispositions.map(({ key, bucket }) => [key, bucket]));
  const room = { workspaceId, programId, reasons };
  const enforcesClaims = getProgramFlag(workspaceId, 'programs.mailClaims');
  const priors = new Map(session.classifications.map((item) => [item.sourceItemId, item]));
  const offered = raw.map((item) => programWorkClassificationSchema.parse(item));
  // Three offers with two distinct ids give a set of 2, and 2 < 3 refuses the batch. Otherwise one
  // source item could end up in both buckets.
  if (new Set(offered.map(({ sourceItemId }) => sourceItemId)).size < offered.length) {
    throw new Error('Each source item must be classified once');
  }
  // Loaded once for the whole batch. The stored cards, not the agent's account of them, decide the
  // program, reason and revision below.
  const cards = resultsById(workspaceId, offered);

  return offered.map((offer) => {
    const prior = priors.get(offer.sourceItemId);
    const card = cards.get(offer.workItemId ?? '');
    // The fields after the spread win over the offer, so facts come from the trace or are null,
    // and a claim can be set by clearClaimedItem alone. A gist that is blank after clipping
    // becomes null.
    let item: Item = {
      ...offer,
      facts: sourceFacts?.get(offer.sourceItemId) ?? null,
      claimed: null,
      proposedAction: screenLineAction(room, offer, prior),
      gist: clipLine(offer.gist ?? '', MAX_GIST) || null,
    };
    // Must come before the cleared branch, because a claimed item changes bucket here and then has
    // to lose its card like any other cleared item.
    if (enforcesClaims && item.disposition === 'needs_user')
      item = clearClaimedItem(room, item, prior, card?.result);
    if (item.disposition === 'cleared') {
      rejectUnknownReason(reasons, item);
      return { ...item, workItemId: null, workItemRevision: null };
    }

    const { sourceItemId, workItemId } = item;
    if (!workItemId) {
      throw new Error(
        `Needs-user item ${sourceItemId} has no work card. Publish the card with publish_room_result first and pass its id as workItemId. A blocker (for example missing web access) is not a source item: use propose_workflow_web_access, then complete the session with limitReached.`,
      );
    }
    // Covers a card that does not exist as well as one of another program; the agent gets the same
    // answer for both.
    if (card?.result.programId !== programId)
      throw new Error(`Work card for ${sourceItemId} was not found in this Program`);
    const { reasonKey: cardReason, revision } = card.result;
    // If the agent gave a reason that does not mean "needs the owner" but the card has one that
    // does, the card's reason is used. With "newsletter" offered and "reply_needed" on the card,
    // the item becomes "reply_needed". With no reasons defined, nothing changes.
    if (
      reasons.get(item.reasonKey) !== 'needs_user' &&
      cardReason &&
      reasons.get(cardReason) === 'needs_user'
    ) {
      item = { ...item, reasonKey: cardReason };
    }
    // After the repair above, so the agent is not sent back for a reason that the card could
    // supply.
    rejectUnknownReason(reasons, item);
    // A card that this item already had is not questioned again. A new or different one must share
    // an id with the item.
    if (prior?.workItemId !== workItemId && !cardIsAboutItem(card, item, publishedCards?.get(workItemId))) {
      throw new Error(
        `Work card ${workItemId} is not about ${sourceItemId}. Pass the workItemId that publish_room_result returned for ${sourceItemId} (publish its card first if it has none), then commit the batch again.`,
      );
    }
    return { ...item, workItemRevision: revision };
  });
}

const reasonsOf = (reasons: AllowedReasons, bucket: Item['disposition']): string[] =>
  [...reasons.keys()].filter((key) => reasons.get(key) === bucket);

/**
 * A known reason in the wrong bucket is refused too. The message lists the keys that fit the
 * item's disposition, so the agent can choose again.
 */
function rejectUnknownReason(reasons: AllowedReasons, { sourceItemId, reasonKey, disposition }: Item): void {
  if (reasons.size === 0 || reasons.get(reasonKey) === disposition) return;
  const bucket = disposition === 'needs_user' ? 'needs-you' : 'cleared';
  throw new Error(
    `${sourceItemId}: "${reasonKey}" is not a ${bucket} reason. Use one of: ${reasonsOf(reasons, disposition).join(', ')}. Commit the batch again.`,
  );
}

function cardIsAboutItem(
  { row, result }: RoomRecord,
  item: Item,
  publishedFor: readonly string[] = [],
): boolean {
  const { sourceItemId, gmail, source } = result;
  // The ids under which a card may know its source, compared with both the item and its message.
  // The dedup key counts from its fourth part on, rejoined because an id may contain colons:
  // "a:b:c:d:e" gives "d:e".
  const ids = [
    ...publishedFor,
    sourceItemId,
    gmail?.threadId,
    gmail?.messageId,
    source.kind === 'gmail' ? source.messageId : undefined,
    row.dedupKey?.split(':').slice(3).join(':'),
  ];
  return ids.some((id) => id === item.sourceItemId || id === item.sourceMessageId);
}

/** Mail that another room owns, or that Tavrin sent, is no work of this room. Once placed as work it stays. */
function clearClaimedItem(
  { workspaceId, programId, reasons }: Room,
  item: Item,
  prior: Item | undefined,
  card: RoomResult | undefined,
): Item {
  // Needs both the earlier disposition and a card; an item that was cleared before can still be
  // claimed.
  if (prior?.disposition === 'needs_user' && prior.workItemId) return item;
  const gmail = card?.gmail;
  // A card with Gmail details gives the exact account, message and thread. Without them the item's
  // own ids are used and no account is named.
  const claim = blockingClaim(
    workspaceId,
    gmail
      ? { programId, account: gmail.account, messageIds: [gmail.messageId], threadIds: [gmail.threadId] }
      : {
          programId,
          messageIds: [item.sourceMessageId ?? item.sourceItemId],
          threadIds: [item.sourceItemId],
        },
  );
  // Prefers "duplicate" if the contract files it under cleared or defines no reasons, otherwise
  // takes the first cleared reason. With none to be had, the item stays as it is, since it could
  // not pass the reason check.
  const reasonKey =
    reasons.size === 0 || reasons.get('duplicate') === 'cleared'
      ? 'duplicate'
      : reasonsOf(reasons, 'cleared')[0];
  if (!claim || !reasonKey) return item;
  const owner = claimOwnerName(workspaceId, claim);
  return {
    ...item,
    disposition: 'cleared',
    reasonKey,
    gist: owner ? `Belongs to the ${owner} room.` : 'Sent by Tavrin.',
    claimed: owner ? 'other_room' : 'tavrin',
  };
}

/** A suggestion keeps a direct call only when that is a one-click tool, aimed at this very e-mail. */
function screenLineAction(
  { workspaceId, programId }: Room,
  item: Item,
  prior: Item | undefined,
): ProgramWorkLineAction | null {
  // An action that has left "available" is kept whatever is offered now, so committing the item
  // again cannot put a finished or running action back on offer.
  if (prior?.proposedAction && prior.proposedAction.status !== 'available') return prior.proposedAction;
  if (!item.proposedAction || item.disposition === 'needs_user') return null;
  const { key, label, objective, summary, fastPath: asked } = item.proposedAction;
  const messageId = item.sourceMessageId ?? item.sourceItemId;

  let call: { tool: string; input: Record<string, unknown> } | undefined;
  // Any other tool leaves the call unset, and the suggestion goes on as words alone.
  if (asked && LINE_ACTION_TOOLS.has(asked.tool)) {
    // Collects both spellings of the target. For message m1, a list of m1 and m2 is refused, and
    // so is a call that names no target.
    const targets = [asked.input.messageIds ?? [], asked.input.messageId ?? []].flat();
    const input = lineActionInput(asked.tool, messageId);
    if (!input || targets.length === 0 || targets.some((target) => target !== messageId)) return null;
    call = { tool: asked.tool, input };
  }
  try {
    const proposal = {
      key,
      label,
      objective,
      summary: summary || label,
      primary: false,
      ...(call && { fastPath: call }),
    };
    const [kept] = screenProposedActions([proposal], workspaceId, programId, {
      extraTools: toolRegistry.getAll(),
    }).actions;
    // If a call was asked for and screening took it away, the suggestion goes too, so it does not
    // linger without its button.
    if (!kept || (call && !kept.fastPath)) return null;
    // The connection comes from screening, while the tool and input are the ones rebuilt here from
    // the item's own message id.
    const fastPath = kept.fastPath && { ...kept.fastPath, ...call };
    return {
      key,
      label,
      objective,
      summary: kept.summary,
      ...(fastPath && { fastPath }),
      status: 'available',
      error: null,
    };
  } catch (err) {
    // Costs the item its suggestion but not the batch, which can still be committed.
    log.warn({ err, programId }, 'A suggested action could not be screened and was left out');
    return null;
  }
}
