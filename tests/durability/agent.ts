/*
 * Scripts the turn of a run: it asks for a colour, searches the web, sends an order and then an
 * invoice, and returns the colour and both outcomes as JSON. Each send goes through `trackSend`,
 * and what that reports of an earlier attempt decides whether the send is skipped, asked about
 * with a reason or asked about plainly. The request itself lies between `handOver` and `settle`.
 */
import { inputGates } from '#main/contracts/inputGates.ts';
import type { AgentScript, ScriptedTurn } from '#main/engine/engine.fixture.ts';
import { trackSend } from '#main/engine/outward/trackSend.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

/** What every run has to do: ask, read, and write to a service outside, each write only with the owner's approval. */
export const createAgent = (serviceUrl: string): AgentScript =>
  async function work(turn) {
    const trace: AgentEvent[] = [];
    const colour = await turn.call('ask_user', { question: 'Which colour?' }, async () => ({
      answer: await turn.ask('ask_user', { question: 'Which colour?' }),
    }));
    await turn.call('web_search', { query: 'paint' }, () => pause(2));
    const outcomes: unknown[] = [];
    // One at a time: the invoice is not begun before the order has returned, and an order that
    // throws ends the turn.
    for (const item of ['order', 'invoice']) outcomes.push(await send(turn, trace, serviceUrl, item));
    return JSON.stringify({ colour, outcomes });
  };

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const TOOL = 'mcp_mail_send_email';

/** An approved message, kept from leaving twice as every call of a connection is. */
function send(turn: ScriptedTurn, trace: AgentEvent[], url: string, item: string) {
  const { task, signal, emit, call, ask } = turn;
  const args = { to: 'shop@example.com', item };
  return call(TOOL, args, async () => {
    const { earlier, handOver, settle } = trackSend(
      {
        connectionId: 'mail',
        connectionName: 'Mail',
        integrationId: undefined,
        qualifiedName: TOOL,
        toolName: 'send_email',
        input: args,
        sideEffect: 'external_send',
        forceConfirm: true,
      },
      { workspaceId: task.workspaceId, runId: task.runId, trace, emit, signal, inputGate: inputGates },
    );
    if (earlier && 'done' in earlier) return { sent: true };
    // An earlier attempt that is not known to be done lends its `repeats` text to the question.
    // Without one, nothing is spread and the question has no `reason`.
    const reason = earlier && { reason: earlier.repeats };
    const answer = await ask('tool_approval', { toolName: TOOL, args, ...reason });
    if (answer !== 'approve') return { sent: false };
    signal.throwIfAborted();
    // Handed over before the request leaves and settled only after an OK answer, so a kill or a
    // failed request in between leaves the attempt unsettled.
    handOver(args);
    const response = await fetch(url, { method: 'POST', body: `${task.runId}/${item}` });
    if (!response.ok) throw new Error(`The service answered ${response.status}`);
    settle({ ok: true, result: [], isError: false, dispatchPhase: 'dispatch_started' });
    return { sent: true };
  });
}
