import { holdOutsideText } from '#main/lib/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { withoutNotes } from '../context/notes.ts';
import { getPlaybook } from '../library/playbooks/playbooks.ts';
import type { Turn } from './turn.ts';

/** What the owner has said, what Tavrin has chosen for the agent, what it wrote itself, and what it has found. */
type Passage =
  | { said: string }
  | { given: string }
  | { own: unknown }
  /** `asked`: with which arguments. */
  | { found: string; tool: string; asked: unknown[] };

/** What has been said and read, in its order. */
export function* passagesOf({ task, trace, systemPrompt, notes }: Turn): Generator<Passage> {
  // Two calls may share an id.
  const asked = new Map<string, unknown[]>();
  const ask = (id: string, input: unknown) => asked.set(id, [...(asked.get(id) ?? []), input]);
  yield { given: systemPrompt };
  yield { given: notes };
  yield { said: approvedWorkflow(task.playbookId) };
  // A button may have begun the chat, in words that somebody else has written.
  let isComposed = holdOutsideText([task.sessionId ?? '']);
  for (const message of (task.conversationHistory ?? []) as LlmMessage[]) {
    const { role, content, toolCalls = [], toolResults = [] } = message;
    // A summary or a notice may repeat what the model wrote.
    if (role === 'user' && !content.startsWith('[')) {
      yield { given: content };
      if (!isComposed) yield { said: withoutNotes(content) };
      isComposed = false;
    }
    for (const { input } of toolCalls) yield { own: input };
    for (const { id, input } of toolCalls) ask(id, input);
    for (const { toolCallId, toolName, result } of toolResults)
      yield { found: result, tool: toolName, asked: asked.get(toolCallId) ?? [] };
  }
  // A helper's task is in another agent's words, and a step's may hold them.
  const { userMessage = '' } = task;
  if (!task.isSubAgent)
    yield task.type === 'chat' && !isComposed ? { said: userMessage } : { given: userMessage };
  // The call that asks to open the address has been announced already.
  const current = trace.findLast(({ type }) => type === 'tool_call');
  for (const event of trace) {
    if (event === current) continue;
    if (event.type === 'user_steer_message' || event.type === 'steer_injected') yield { said: event.content };
    if (event.type === 'tool_call') {
      ask(event.id, event.input);
      yield { own: event.input };
    }
    if (event.type === 'tool_result' && event.outcome === 'ok') {
      const found = JSON.stringify(event.output) ?? '';
      yield { found, tool: event.tool, asked: asked.get(event.id) ?? [] };
    }
  }
}

/** A workflow without a mark is in the owner's words, or he has approved them. */
const approvedWorkflow = (id = ''): string =>
  id && !holdOutsideText([id]) ? JSON.stringify(getPlaybook(id) ?? '') : '';

/** All that the agent has read and not written itself, the newest first. What `output` answers repeats its own words. */
export const textsRead = (turn: Turn): string[] =>
  [...passagesOf(turn)].toReversed().flatMap((passage) => {
    if ('found' in passage) return passage.tool === 'output' ? [] : passage.found;
    if ('own' in passage) return [];
    return 'said' in passage ? passage.said : passage.given;
  });
