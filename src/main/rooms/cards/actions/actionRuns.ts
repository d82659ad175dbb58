import { getSqlite } from '#main/db/index.ts';
import {
  isCardActionLive,
  type CardActionProgress,
  type CardActionState,
  type CardButton,
  type RoomCardActionStamp,
  type RoomRunInputs,
} from '#shared/rooms/index.ts';
import { WAITING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { BOUND_CARD_ID } from '../store/ownerWork.ts';

type Outcome = NonNullable<RoomRunInputs['roomCardActionOutcome']>;

/** A run that ends without a report may have done its work outside all the same. */
function cardActionState(status: RunStatus, outcome: Outcome | null): CardActionState {
  if (status === 'queued' || status === 'paused') return 'queued';
  if (status === 'running' || status === 'step_running') return 'working';
  if (WAITING_RUN_STATUSES.has(status)) return 'needs_ok';
  return outcome?.outcome ?? 'unconfirmed';
}

/** The presses and typed instructions of each card, newest first. One query serves all cards. */
export function cardActionRuns(
  workspaceId: string,
  cardIds: readonly string[],
): Map<string, CardActionProgress[]> {
  const runs = getSqlite()
    .prepare<[string, string], { cardId: string; runId: string; status: RunStatus; parts: string }>(
      // Looking for the key's text spares parsing the inputs of the card's other runs.
      `SELECT card.value AS cardId, run.id AS runId, run.status,
         json_extract(inputs, '$.roomCardAction', '$.roomCardActionOutcome') AS parts
       FROM json_each(?) AS card
       CROSS JOIN workflow_runs AS run ON ${BOUND_CARD_ID} = card.value
       WHERE +run.workspace_id = ? AND inputs GLOB '*"roomCardAction":*'
       ORDER BY run.start_time DESC, run.rowid DESC`,
    )
    .all(JSON.stringify(cardIds), workspaceId);

  const byCard = new Map<string, CardActionProgress[]>();
  for (const { cardId, runId, status, parts } of runs) {
    const [stamp, outcome]: [RoomCardActionStamp | null, Outcome | null] = JSON.parse(parts);
    if (typeof stamp?.label !== 'string') continue;
    const { key, label, origin } = stamp;
    const { summary, finishedAt } = outcome ?? {};
    const state = cardActionState(status, outcome);
    byCard.set(cardId, [
      ...(byCard.get(cardId) ?? []),
      { runId, key, label, origin, state, ...(summary && finishedAt && { summary, finishedAt }) },
    ]);
  }
  return byCard;
}

export const latestCardActionRun = (
  workspaceId: string,
  cardId: string,
  key: string,
): CardActionProgress | undefined =>
  cardActionRuns(workspaceId, [cardId])
    .get(cardId)
    ?.find((run) => run.key === key);

/** A button whose direct call has been made keeps the status that the card stores. */
export function withProgress(button: CardButton, runs: readonly CardActionProgress[]): CardButton {
  const state = runs.find(({ key }) => key === button.key)?.state;
  if (!state || state === 'not_done' || button.status !== 'available') return button;
  if (isCardActionLive(state)) return { ...button, status: 'executing' };
  return { ...button, status: state === 'done' ? 'executed' : 'unconfirmed' };
}
