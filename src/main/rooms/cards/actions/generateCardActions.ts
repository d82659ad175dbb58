/*
 * Decides whether a card needs a new set of buttons, has a model propose them, filters the
 * proposal and saves it under a key of the card's content. Checks that can end the work early come
 * before the room is read and the model is called. Because the card can change during that call,
 * it is read again afterwards and the result is thrown away if the content key differs. Callers
 * that open a card go through a map of running work, so one card is not generated twice at the
 * same time.
 */
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { callLLMAndParse, isPrivateRun, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { getRoomRecord, type RoomRecord } from '../store/records.ts';
import {
  cardContentKey,
  currentCardActionSets,
  saveCardActionSet,
  type CardActionProposal,
} from './actionSets.ts';
import { buildCardForActions, type CardForActions } from './cardForActions.ts';
import { filterGeneratedActions } from './filterGeneratedActions.ts';
import { CARD_ACTIONS_SKIPPED_STATUSES, generatorOutputSchema } from './generatedAction.ts';
import { GENERATOR_SYSTEM_PROMPT, renderCard, renderProfile } from './generatorPrompt.ts';
import { buildRoomActionContext, type RoomProfile } from './roomActionContext.ts';

const log = createLogger('card-actions');

const MAX_OUTPUT_TOKENS = 1500;
const CARD_ACTIONS_TIMEOUT_MS = 60_000;

export interface CardActionsJob {
  workspaceId: string;
  programId: string;
  cardId: string;
}

/**
 * Only "saved" and "up_to_date" mean that a set for the present content exists; the others name
 * the reason why none was made.
 */
type Outcome =
  | 'flag_off'
  | 'not_found'
  | 'skipped_status'
  | 'waiting_for_draft'
  | 'up_to_date'
  | 'waiting_for_sources'
  | 'skipped_model'
  | 'stale'
  | 'saved';

export const cardsOn = (workspaceId: string): boolean =>
  getProgramFlag(workspaceId, 'programs.proposedActions');

/**
 * Turns the error into an ordinary answer, which the generator needs twice: before the model call
 * and after it.
 */
function readCard({ workspaceId, programId, cardId }: CardActionsJob): RoomRecord | undefined {
  try {
    return getRoomRecord(workspaceId, programId, cardId);
  } catch {
    // Gone, or of a room that is archived.
    return undefined;
  }
}

/**
 * Running work by card id. An entry lives until its promise settles, so a later opening can try
 * again after a failure.
 */
const underWay = new Map<string, Promise<boolean>>();

/** For a card that the owner has opened: most cards are dealt with from the list. Answers whether it has its buttons. */
export function offerCardActions(job: CardActionsJob): Promise<boolean> {
  const known = underWay.get(job.cardId);
  if (known) return known;
  // The error is caught before `finally`, so callers that share this promise get false and no
  // rejection.
  const work = generateCardActionsNow(job)
    .then((outcome) => outcome === 'saved' || outcome === 'up_to_date')
    .catch((err: unknown) => {
      log.warn({ err, programId: job.programId, cardId: job.cardId }, 'card actions generation failed');
      return false;
    })
    .finally(() => underWay.delete(job.cardId));
  // There is no `await` between the look-up and this line, so two calls cannot both start.
  // `finally` runs in a later microtask and cannot remove the entry before it is set.
  underWay.set(job.cardId, work);
  return work;
}

export async function generateCardActionsNow(job: CardActionsJob): Promise<Outcome> {
  const { workspaceId, programId, cardId } = job;
  if (!cardsOn(workspaceId)) return 'flag_off';
  // The empty object lets a missing card be unpacked; the next line then reports it.
  const { row, result } = readCard(job) ?? {};
  if (!row || !result) return 'not_found';
  if (CARD_ACTIONS_SKIPPED_STATUSES.has(result.status)) return 'skipped_status';
  // The reply that is being written changes what there is left to do.
  if (result.workType === 'draft' && !result.draft && result.missing.length === 0) return 'waiting_for_draft';
  // Taken before the model call, and used three times: to skip a card that is up to date, to
  // notice a change, and to file the set.
  const contentKey = cardContentKey(result);
  if (currentCardActionSets(workspaceId, [cardId]).get(cardId)?.contentKey === contentKey)
    return 'up_to_date';

  // Before the room is read, which would be for nothing.
  const model = modelFor(workspaceId, row.runId);
  if (!model || !withinBudget(workspaceId)) return 'skipped_model';
  const room = buildRoomActionContext(workspaceId, programId);
  // A set made now would lack that source's buttons for as long as the card stays the same.
  if (!room.tools.ready) return 'waiting_for_sources';
  const { card, cardText } = buildCardForActions(workspaceId, programId, cardId, result, room);
  // The long wait. An error from here passes through to the caller; `offerCardActions` turns it
  // into false.
  const proposal = await proposeCardActions(workspaceId, model, room.profile, card, cardText, room.toolNames);

  const now = readCard(job)?.result;
  if (!now) return 'not_found';
  // Buttons made for the old content may no longer fit, so nothing is saved.
  if (cardContentKey(now) !== contentKey) return 'stale';
  const { kept, dropped, preWork } = proposal;
  // A set without any kept button is saved too, so an unchanged card is not sent to the model
  // again just because nothing fitted.
  saveCardActionSet(workspaceId, programId, cardId, contentKey, proposal, card.catalog);
  log.info(
    { programId, cardId, buttons: kept.length, dropped: dropped.length, homework: preWork.length },
    'card actions generated',
  );
  return 'saved';
}

/**
 * A card from a private run gets the private model, and the environment setting is not consulted.
 * For others that setting wins, and a blank one falls through to the usual choice.
 */
const modelFor = (workspaceId: string, runId: string | null): string | null =>
  runId && isPrivateRun(runId)
    ? resolveModelForTask('card_actions', { workspaceId, modelOverride: TAVRIN_PRIVATE })
    : process.env.TAVRIN_CARD_ACTIONS_MODEL?.trim() || resolveModelForTask('card_actions', { workspaceId });

async function proposeCardActions(
  workspaceId: string,
  model: string,
  profile: RoomProfile,
  card: CardForActions,
  cardText: string,
  roomTools: ReadonlySet<string>,
): Promise<CardActionProposal> {
  const { data, inputTokens, outputTokens } = await callLLMAndParse(
    model,
    GENERATOR_SYSTEM_PROMPT,
    `${renderProfile(profile)}\n\n${renderCard(card)}`,
    generatorOutputSchema,
    {
      maxTokens: MAX_OUTPUT_TOKENS,
      timeoutMs: CARD_ACTIONS_TIMEOUT_MS,
      workspaceId,
      usageType: 'card_actions',
    },
  );
  const { actions, preWork, rejected } = data;
  // Spreading the card supplies the existing buttons, open questions and catalog, so the filter
  // judges by the same lists that the prompt showed.
  const filtered = filterGeneratedActions(actions, { ...card, cardText, roomTools });
  return { model, ...filtered, preWork, rejected, inputTokens, outputTokens };
}
