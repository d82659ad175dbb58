/*
 * Starts agents' turns and carries their events to listeners. A chat message enters through
 * `sendMessage`, which returns an id without waiting for the answer, while `executeStep` waits for
 * the result of its turn. Both pass through `runLoop`, which notes the turn in `running` so that
 * `shutdown` can abort it and wait for its end. While a chat has an entry in `chatSessions`,
 * further messages join its queue instead of starting a second turn. Events pass through `emit`,
 * which numbers them, records those of live chats and then delivers them.
 */
import type {
  AgentEventListener,
  AgentRuntime as AgentRuntimeContract,
  AgentTask,
  StepResult,
} from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { privateEmails } from '#main/contracts/privateEmails.ts';
import { createLogger } from '#main/log/index.ts';
import { withUsageAttribution } from '#main/models/index.ts';
import { assertTaskProjectBindings } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { chatChannel, runChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { type ChatStreamReplay, type WaitingChat, waitKindOf } from '#shared/schemas/chatStream.ts';
import { screenMessage } from '#main/lib/index.ts';
import { Channels } from './live/Channels.ts';
import { LiveChat } from './live/LiveChat.ts';
import { instructionsTo, queuedFollowups } from './live/queuedFollowups.ts';
import { maybeEmitFollowupSuggestions } from './turn/followupSuggestions.ts';
import { QUIT_REASON, runTurn, type RunTurnOptions, type TurnResult } from './turn/runTurn.ts';

const log = createLogger('agent-runtime');

/** Events with which a chat begins to wait for the owner, or after which it waits no longer. */
const CHANGES_WAITING: ReadonlySet<AgentEvent['type']> = new Set([
  'ui_panel',
  'ui_panel_resolved',
  'tool_result',
  'complete',
  'error',
]);

/** Runs agents' turns. One instance serves the process; the engine makes another for each delegated task. */
export class AgentRuntime implements AgentRuntimeContract {
  private readonly channels = new Channels();
  /**
   * By session id. An entry exists from the start of a chat's turn until `cleanupChatQueue`, and
   * its presence is what makes a chat count as active.
   */
  private readonly chatSessions = new Map<string, LiveChat>();
  /**
   * By run id. `steerRun` may create a queue before `initSteerQueue` has been called, and the
   * latter then merges what it finds.
   */
  private readonly steerQueues = new Map<string, string[]>();
  /** Turns that must have written their last before the database closes. */
  private readonly running = new Map<Promise<unknown>, AbortController>();
  private readonly waitingWatchers = new Set<() => void>();
  private sequence = 0;
  private isClosing = false;

  on(channel: string, listener: AgentEventListener): void {
    this.channels.on(channel, listener);
  }

  off(channel: string, listener: AgentEventListener): void {
    this.channels.off(channel, listener);
  }

  emit(channel: string, event: AgentEvent): void {
    // The counter is shared by all channels, so the numbers on one channel rise but may have gaps.
    // The recorded event and the delivered one carry the same number.
    const sequence = ++this.sequence;
    if (channel.startsWith('chat:')) {
      // For `chat:abc` the session is `abc`. A chat without a session has its message id in the
      // channel name, finds no entry here and is not recorded. Recording comes before the watchers
      // are told, because they may ask `waitingChats()` at once.
      this.chatSessions.get(channel.slice('chat:'.length))?.record(event, sequence);
      if (CHANGES_WAITING.has(event.type)) this.tellWaitingWatchers();
    }
    this.channels.deliver(channel, event, sequence);
  }

  // Everything until the first await happens in the caller's tick: whoever has just asked
  // isChatSessionActive() knows whether this message starts a turn.
  async sendMessage(task: AgentTask): Promise<string> {
    // Both checks come before anything is registered, so a refused task leaves no live chat
    // behind. The method is async, so the caller gets a rejected promise.
    assertTaskProjectBindings(task);
    if (this.isClosing) throw new Error('Tavrin is closing. Send the message again after the next start.');
    // The one door for a message, whether it starts a turn or joins one.
    const text = screenMessage(task.userMessage ?? '');
    const messageId = generateId();
    const { sessionId } = task;
    const channel = chatChannel(sessionId ?? messageId);
    // A successful injection has already put the text into the running turn's queue. The id
    // returned then names the queued message and not an answer.
    if (sessionId !== undefined && this.injectChatMessage(sessionId, text, task.userMessageId)) {
      this.emit(channel, { type: 'chat_message_queued', messageId, content: text });
      return messageId;
    }

    const live = new LiveChat();
    // Registered before the turn starts and without an await in between, so a second message for
    // the same session finds this entry and is queued.
    if (sessionId !== undefined) this.chatSessions.set(sessionId, live);
    const turn = this.runLoop(task, messageId, channel, live.abort, {
      // `splice(0)` empties the queue while reading it, so a message is handed to the turn once.
      // With `a` and `b` waiting, the first call gives both and the next gives an empty list.
      takeMessages: () => live.queue.splice(0).map((message) => message.text),
      hasMessages: () => live.queue.length > 0,
      unreadIds: () => live.queue.flatMap(({ id }) => id ?? []),
      onEnding: () => this.cleanupChatQueue(sessionId, live),
    });
    // The caller already has the id and does not wait for this promise, so a failed turn is logged
    // here.
    void turn.then(({ end, event, cause }) => {
      if (end === 'failed') log.error({ err: cause, sessionId }, 'AgentRuntime loop error');
      if (end !== 'completed' || event.type !== 'complete') return;
      const offer = { task, answer: event.content, hasCoverage: event.coverageReport !== undefined };
      maybeEmitFollowupSuggestions(offer, (suggestions) => {
        // They belong to the last answer, and the owner has gone on.
        if (sessionId !== undefined && this.isChatSessionActive(sessionId)) return;
        this.emit(channel, { type: 'followup_suggestions', suggestions });
      });
    });
    return messageId;
  }

  async executeStep(given: AgentTask, signal?: AbortSignal): Promise<StepResult> {
    const { emailScope } = given;
    // From here on the restricted task must be used and not `given`, which still has its original
    // form.
    const task = emailScope ? privateEmails.restrictEmailTask({ ...given, emailScope }) : given;
    const messageId = generateId();
    const runId = task.runId ?? messageId;
    const abort = new AbortController();
    const stop = () => abort.abort(signal?.reason);
    // A signal that was aborted earlier does not fire its event again, so that case is handled by
    // hand before the listener is added.
    if (signal?.aborted) stop();
    signal?.addEventListener('abort', stop, { once: true });
    try {
      const { event, cause, promptFingerprint } = await this.runLoop(
        task,
        messageId,
        runChannel(runId),
        abort,
        {
          // The queue is looked up anew at each call, because `initSteerQueue` replaces the array
          // under the same run id.
          takeMessages: () => this.steerQueues.get(runId)?.splice(0) ?? [],
          hasMessages: () => Boolean(this.steerQueues.get(runId)?.length),
          unreadIds: () => [],
          onEnding: () => {},
        },
      );
      // The turn reports an error as its last event. It becomes an exception here, with the
      // original error kept as its cause.
      if (event.type === 'error') throw new Error(event.error, { cause });
      const { content, tokenUsage, costUsd, capped } = event;
      return {
        content,
        tokenUsage,
        costUsd,
        ...(promptFingerprint && { promptFingerprint }),
        ...(capped && { capped }),
      };
    } finally {
      // The signal belongs to the caller and may outlive this step, so the listener must not stay
      // on it.
      signal?.removeEventListener('abort', stop);
    }
  }

  private runLoop(
    task: AgentTask,
    id: string,
    channel: string,
    abort: AbortController,
    live: Pick<RunTurnOptions, 'takeMessages' | 'hasMessages' | 'unreadIds' | 'onEnding'>,
  ): Promise<TurnResult> {
    const { sessionId, agentId, runId, roomScope, usageRunFromContext } = task;
    // With `usageRunFromContext` the `runId` key is left out altogether. Without it, a task that
    // has no run gives an explicit null.
    const scope = {
      ...(!usageRunFromContext && { runId: runId ?? null }),
      ...(sessionId !== undefined && { sessionId }),
      agentId,
      ...(roomScope && { roomId: roomScope.roomId }),
    };
    const send = (event: AgentEvent) => this.emit(channel, event);
    // The map's key is the promise that `finally` returns, so the callback deletes the right
    // entry. It cannot run before `turn` is assigned, because promise callbacks never run
    // synchronously.
    const turn = withUsageAttribution(scope, () =>
      runTurn({ id, task, channel, signal: abort.signal, send, ...live }),
    ).finally(() => this.running.delete(turn));
    this.running.set(turn, abort);
    return turn;
  }

  provideInput(inputId: string, answer: string, sessionId?: string): boolean {
    for (const [liveSessionId, live] of this.chatSessions) {
      if (!live.closePanel(inputId)) continue;
      this.tellWaitingWatchers();
      if (sessionId !== undefined && sessionId !== liveSessionId) {
        log.warn({ inputId, sessionId, liveSessionId }, 'A panel was answered under another chat');
      }
    }
    // Stored first, so that the answer outlives a crash before the turn has read it.
    const isRecorded = inputGates.recordChatAnswer(inputId, answer);
    // The result is true if either the gate took the answer or it was stored. Storing happens in a
    // statement of its own, so the `||` cannot skip it.
    return inputGates.provide(inputId, answer) || isRecorded;
  }

  initSteerQueue(runId: string): void {
    // What was said to this process stands among the stored instructions as well.
    const said = [
      ...queuedFollowups(runId),
      ...instructionsTo(runId),
      ...(this.steerQueues.get(runId) ?? []),
    ];
    // The set keeps the first place of each text: stored `a`, `b` and queued `b`, `c` become `a`,
    // `b`, `c`. The same words said twice therefore count once.
    this.steerQueues.set(runId, [...new Set(said)]);
  }

  steerRun(runId: string, text: string): void {
    const queue = this.steerQueues.get(runId);
    if (queue) queue.push(text);
    else this.steerQueues.set(runId, [text]);
  }

  unreadMessages({ runId = '', sessionId = '' }: { runId?: string; sessionId?: string }): string[] {
    const inChat = this.chatSessions.get(sessionId)?.queue ?? [];
    // Reads without emptying, so the turn still gets these messages through `takeMessages`.
    return [...(this.steerQueues.get(runId) ?? []), ...inChat.map(({ text }) => text)];
  }

  isChatSessionActive(sessionId: string): boolean {
    return this.chatSessions.has(sessionId);
  }

  hasLiveChats(): boolean {
    return this.chatSessions.size > 0;
  }

  waitingChats(): WaitingChat[] {
    return [...this.chatSessions].flatMap(([sessionId, live]) => {
      const panel = live.pendingPanel();
      return panel ? [{ sessionId, kind: waitKindOf(panel.panelType) }] : [];
    });
  }

  watchWaitingChats(listener: () => void): () => void {
    this.waitingWatchers.add(listener);
    return () => void this.waitingWatchers.delete(listener);
  }

  private tellWaitingWatchers(): void {
    for (const listener of this.waitingWatchers) listener();
  }

  /** False when no turn is running that could take the message. */
  injectChatMessage(sessionId: string, text: string, id?: string): boolean {
    const live = this.chatSessions.get(sessionId);
    live?.queue.push({ id, text });
    return live !== undefined;
  }

  liveChat(sessionId: string): ChatStreamReplay | null {
    return this.chatSessions.get(sessionId)?.replay() ?? null;
  }

  async abortChat(sessionId: string): Promise<boolean> {
    const live = this.chatSessions.get(sessionId);
    if (!live) return false;
    live.abort.abort('stopped');
    // Resolved by `cleanupChatQueue` after the entry is gone, so the stopped turn no longer holds
    // the session when this returns true.
    await live.ended.promise;
    return true;
  }

  /** Takes messages again after a `shutdown()`. */
  open(): void {
    this.isClosing = false;
  }

  /** Stops every turn and waits until each has written its last. No new one starts until `open()`. */
  async shutdown(): Promise<void> {
    // Set before the turns are aborted, so that no chat message can start a turn during the wait.
    this.isClosing = true;
    for (const abort of this.running.values()) abort.abort(QUIT_REASON);
    // `allSettled` and not `all`: one failing turn must not end the wait for the others.
    await Promise.allSettled(this.running.keys());
  }

  private cleanupChatQueue(sessionId: string | undefined, live: LiveChat): void {
    // Compared by identity, so an ending turn cannot remove an entry that belongs to another turn
    // of the same session.
    if (sessionId !== undefined && this.chatSessions.get(sessionId) === live) {
      this.chatSessions.delete(sessionId);
    }
    live.ended.resolve();
  }
}
