import { feedDecisions, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

interface Decision {
  workspaceId: string;
  cardId: string;
  cardKind: string;
  actionId: string;
  /** Where the owner acted. */
  origin: string;
  ageAtDecisionMs?: number | undefined;
  recommendedActionId?: string | undefined;
}

/** Notes what the owner chose on a card. It does not carry that out. */
export function recordDecision({ actionId, ...decision }: Decision): void {
  const row = {
    id: generateId(),
    cardType: decision.cardKind,
    actionTaken: actionId,
    createdAt: timestamp(),
  };
  getDb()
    .insert(feedDecisions)
    .values({ ...decision, ...row })
    .run();
}

/** Notes what became of a card that has no decision of its own behind it. Returns the note's id. */
export function logFeedDecision(
  decision: Pick<typeof feedDecisions.$inferInsert, 'workspaceId' | 'cardType' | 'actionTaken'> & {
    runId?: string | undefined;
    stepId?: string | undefined;
    contextSnapshot?: string | undefined;
  },
): string {
  const id = generateId();
  getDb()
    .insert(feedDecisions)
    .values({ ...decision, id, createdAt: timestamp() })
    .run();
  return id;
}
