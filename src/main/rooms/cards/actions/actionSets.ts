/*
 * Stores the buttons generated for a card and decides which of them the card shows. Each set is
 * saved with a hash of the content it was made for; on reading, the newest set per card is taken
 * and its hash compared with that of the card as it is now. A changed card thus loses its
 * generated buttons without any row being touched, and what remains is merged behind the
 * publisher's own proposals.
 */
import { createHash } from 'node:crypto';
import { getDb, getSqlite, roomCardActionSets, timestamp } from '#main/db/index.ts';
import { computeCost } from '#main/models/index.ts';
import { generateId } from '#shared/ids.ts';
import type { CardActionCatalogPick, CardButton, RoomResult } from '#shared/rooms/index.ts';
import type { ActionCatalog, DroppedAction, KeptAction } from './generatedAction.ts';

/** The buttons that were made for one content of a card. A set is never changed: a newer one takes its place. */

type StoredAction = Omit<KeptAction, 'catalog'> & { catalog?: CardActionCatalogPick };

export interface CardActionSet {
  id: string;
  contentKey: string;
  actions: StoredAction[];
}

/**
 * `rejected` is not stored with the set; the dropped actions and the preparatory work are.
 */
export interface CardActionProposal {
  model: string;
  kept: KeptAction[];
  dropped: DroppedAction[];
  preWork: unknown[];
  rejected: unknown[];
  inputTokens: number;
  outputTokens: number;
}

/** What the owner does with a card (answers, edits of the room's draft, its status) leaves the key as it is. */
export function cardContentKey(card: RoomResult): string {
  // The order of the parts is part of the key, and adding or moving one makes the stored sets stop
  // matching. `roomDraftHash` comes before `draft`, so an edited draft leaves the key alone as
  // long as that hash stays.
  const content = [
    card.workType,
    card.title,
    card.finding,
    card.missing.map(({ label }) => label),
    card.roomDraftHash ?? card.draft,
    card.sourceRevision ?? card.gmail?.version ?? null,
  ];
  return createHash('sha256').update(JSON.stringify(content)).digest('hex').slice(0, 32);
}

export function saveCardActionSet(
  workspaceId: string,
  programId: string,
  cardId: string,
  contentKey: string,
  { model, kept, dropped, preWork, inputTokens, outputTokens }: CardActionProposal,
  offered: ActionCatalog,
): string {
  const id = generateId();
  const actionsJson = kept.map(({ catalog, ...action }): StoredAction => {
    if (!catalog) return action;
    // The label is copied from the catalog offered at this moment, so the button can later be
    // shown without it. A target that is not on offer is labelled with its own value.
    const option = offered[catalog.entry]?.find(({ target }) => target === catalog.target);
    return { ...action, catalog: { ...catalog, targetLabel: option?.label ?? catalog.target } };
  });
  getDb()
    .insert(roomCardActionSets)
    .values({
      id,
      workspaceId,
      programId,
      cardId,
      contentKey,
      actionsJson,
      droppedJson: dropped,
      homeworkJson: preWork,
      model,
      inputTokens,
      outputTokens,
      costUsd: computeCost(model, inputTokens, outputTokens),
      createdAt: timestamp(),
    })
    .run();
  return id;
}

/** The newest set of each card, found in the index: the older ones are not read. */
export function currentCardActionSets(
  workspaceId: string,
  cardIds: readonly string[],
): Map<string, CardActionSet> {
  if (cardIds.length === 0) return new Map();
  // CROSS JOIN makes SQLite go through the cards first, and the unary plus keeps the workspace
  // filter from steering the choice of index. The rowid decides between sets of the same time. A
  // card whose newest set is in another workspace is left out.
  const rows = getSqlite()
    .prepare<[string, string], { cardId: string; id: string; contentKey: string; actions: string }>(
      `SELECT card.value AS cardId, newest.id, newest.content_key AS contentKey, newest.actions_json AS actions
       FROM json_each(?) AS card
       CROSS JOIN room_card_action_sets AS newest ON newest.rowid = (
         SELECT rowid FROM room_card_action_sets WHERE card_id = card.value
         ORDER BY created_at DESC, rowid DESC LIMIT 1)
       WHERE +newest.workspace_id = ?`,
    )
    .all(JSON.stringify(cardIds), workspaceId);
  return new Map(
    rows.map(({ cardId, actions, ...set }) => [cardId, { ...set, actions: JSON.parse(actions) }]),
  );
}

export function projectProposedActions(set: CardActionSet | undefined, contentKey: string): CardButton[] {
  // Also covers a card without a set.
  if (set?.contentKey !== contentKey) return [];
  return set.actions.map(({ key, label, objective, grounding, primary, catalog }) => ({
    key,
    label,
    objective,
    summary: grounding,
    primary,
    status: 'available',
    setId: set.id,
    ...(catalog && { catalog }),
  }));
}

/** What the card's publisher has proposed, then the generated buttons that do not repeat it. */
export function buttonsOfCard(card: RoomResult, set: CardActionSet | undefined): CardButton[] {
  const own = card.proposedActions;
  // A primary button of the publisher's takes that rank from the generated ones.
  const hasPrimary = own.some(({ primary }) => primary);
  const generated = projectProposedActions(set, set ? cardContentKey(card) : '')
    .filter(
      ({ key, label }) => !own.some((it) => it.key === key || it.label.toLowerCase() === label.toLowerCase()),
    )
    .map((button) => (hasPrimary ? { ...button, primary: false } : button));
  return [...own, ...generated];
}
