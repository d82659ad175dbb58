import type { CardQuestion } from '#shared/rooms/cardParts.ts';
import type { RoomResult, RoomWorkType } from '#shared/rooms/roomResult.ts';

/** The code that a program brings to one kind of card, in whichever room that card lies. */
interface CardModule {
  workType: RoomWorkType;
  /** The card's open questions with their choices. Must not wait: every listing asks. */
  questionsOf(
    workspaceId: string,
    programId: string,
    card: RoomResult,
    /** The room's newest cards of this kind. The same list for all cards of a listing. */
    siblings?: () => readonly RoomResult[],
  ): CardQuestion[];
}

const modules = new Map<RoomWorkType, CardModule>();

/** Returns what takes the module away again. */
export function registerCardModule(module: CardModule): () => void {
  modules.set(module.workType, module);
  return () => void modules.delete(module.workType);
}

/** As the owner is shown them, and so as an answer has to be read. */
export const offeredQuestions: CardModule['questionsOf'] = (workspaceId, programId, card, siblings) =>
  modules.get(card.workType)?.questionsOf(workspaceId, programId, card, siblings) ?? card.missing;
