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
