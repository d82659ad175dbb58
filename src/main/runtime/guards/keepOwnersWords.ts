import { shareSaidIn } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import { FORBIDDEN } from '#main/tools/index.ts';
import { whatOwnerTellsIn } from '../chat/memory/askWhatOwnerTold.ts';
import type { Turn, TurnToolCall } from '../turn/turn.ts';

const log = createLogger('owners-words');

/** So much of what the agent wants to keep must the owner have said. */
const SAME_FACT = 0.5;

/**
 * Whether the owner's message tells what is to be remembered: to ask him would only repeat it. What is kept then is not
 * the agent's sentence, which a text may have put there, but what a model finds that has read nothing but his message
 * and the question that it answers. All that it finds of the matter is kept, so nothing that he said is lost with the
 * agent's words, and the rest after the turn.
 */
export async function keepOwnersWords({ task }: Turn, call: TurnToolCall): Promise<boolean> {
  try {
    const told = await whatOwnerTellsIn(task);
    const wanted = String(call.input.statement);
    const [closest, ...others] = (told?.facts ?? [])
      .map((fact) => ({ ...fact, share: shareSaidIn(fact.statement, wanted) }))
      .filter(({ share }) => share > 0)
      .toSorted((a, b) => b.share - a.share);
    if (!closest) return false;
    const { until } = closest;
    // What ends on another day is a memory of its own.
    const facts = [closest, ...others.filter((fact) => fact.until === until)];
    const statement = facts.map((fact) => fact.statement).join(' ');
    if (shareSaidIn(statement, wanted) < SAME_FACT) return false;
    call.input = { statement, until, ...(facts.some(({ forbids }) => forbids) && { category: FORBIDDEN }) };
    return true;
  } catch (err) {
    log.warn({ err }, 'What the owner told could not be looked up; he is asked');
    return false;
  }
}
