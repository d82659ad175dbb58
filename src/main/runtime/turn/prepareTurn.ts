/*
 * Fills an open turn with what its first model call needs: model, system prompt, notes, tools and
 * messages. The built context supplies most of it, and the startTurn hooks run last, on a turn
 * that is already filled. An abort is checked after each of the two awaits.
 */
import { eq } from 'drizzle-orm';
import { agents, getDb } from '#main/db/index.ts';
import { markRunPrivate, type LlmMessage } from '#main/models/index.ts';
import { withNotes } from '../context/notes.ts';
import { noteOutsideText } from '../guards/outsideText.ts';
import { resolveModelUnaliased } from './chooseModel.ts';
import type { OpenTurn } from './openTurn.ts';
import { turnServices } from './plugins.ts';
import { reinforce } from './prepareModelCall.ts';
import { runHooks } from './runHooks.ts';
import { sitDown } from './takeUpTools.ts';

/** Chooses the model, builds the prompt and gathers the tools. */
export async function prepareTurn(turn: OpenTurn): Promise<void> {
  const { task, signal } = turn;
  const userMessage = task.userMessage ?? '';
  turn.model = resolveModelUnaliased(task);
  if (task.private && task.runId) markRunPrivate(task.runId);

  // An agent without a row is passed on as null, not treated as an error here.
  const agent = getDb().select().from(agents).where(eq(agents.id, task.agentId)).get() ?? null;
  const context = await turnServices.contextBuilder.build(task, agent, userMessage);
  signal.throwIfAborted();
  turn.systemPrompt = context.systemPrompt;
  // Must follow the assignment above, because it appends to the system prompt and would otherwise
  // be overwritten.
  reinforce(turn, userMessage);
  turn.notes = context.notes;
  if (context.hasOutsideText) noteOutsideText(task);

  // Any one of the three conditions turns tools off: no tools are gathered here, and the history
  // loses its tool calls, its tool results and its blank messages.
  const usesTools = task.mode !== 'chat' && !task.emailScope && !task.channelContext;
  const connectionItems = usesTools ? sitDown(turn, context.desk) : [];
  const items = [...context.contextItems, ...connectionItems];
  if (items.length > 0) turn.report({ type: 'context_loaded', items });
  if (context.contextUsage) turn.report({ type: 'context_usage', ...context.contextUsage });

  const history = (task.conversationHistory ?? []) as LlmMessage[];
  turn.messages = [
    ...(usesTools ? history : withoutToolUse(history)),
    { role: 'user', content: withNotes(context.notes, userMessage) },
  ];
  await runHooks(turn, 'startTurn', (hooks) => hooks.startTurn?.(turn));
  signal.throwIfAborted();

  const { allowedToolNames } = task;
  // Checked after the hooks, on the tools they have left. A list of allowed names that matches
  // nothing stops the turn instead of letting it run without tools.
  if (allowedToolNames?.length && turn.tools.length === 0) {
    throw new Error(
      `Guided mode: allowedToolNames [${allowedToolNames.join(', ')}] matched zero available tools.`,
    );
  }
}

/** Vendors refuse a conversation with tool calls when no tools are offered. */
const withoutToolUse = (history: readonly LlmMessage[]): LlmMessage[] =>
  history
    .filter(({ content, toolResults }) => !toolResults?.length && content.trim())
    .map(({ role, content }) => ({ role, content }));
