import { shareSaidIn } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import { askWhatOwnerTold } from '../chat/memory/askWhatOwnerTold.ts';
import { memoryModel } from '../chat/memory/memoryModel.ts';
import type { Turn, TurnToolCall } from '../turn/turn.ts';

const log = createLogger('owners-words');

/** So much of what the agent wants to keep must the owner have said. */
const SAME_FACT = 0.5;

/**
 * Whether the owner's message tells what is to be remembered: to ask him would only repeat it. What is kept then is not
 * the agent's sentence, which a text may have put there, but what a model finds that has read nothing but his message.
 */
export async function keepOwnersWords({ task }: Turn, call: TurnToolCall): Promise<boolean> {
  const { workspaceId, userMessage = '', private: isPrivate = false } = task;
  const model = memoryModel(workspaceId, { isPrivate });
  if (!model) return false;
  try {
    const told = await askWhatOwnerTold({ model, workspaceId, said: userMessage, facts: [] });
    const wanted = String(call.input.statement);
    const [fact] = (told?.facts ?? [])
      .map(({ statement }) => ({ statement, share: shareSaidIn(statement, wanted) }))
      .filter(({ share }) => share >= SAME_FACT)
      .toSorted((a, b) => b.share - a.share);
    if (fact) call.input = { statement: fact.statement };
    return fact !== undefined;
  } catch (err) {
    log.warn({ err }, 'What the owner told could not be looked up; he is asked');
    return false;
  }
}
