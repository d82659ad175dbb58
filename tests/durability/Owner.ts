import type { ChildProcess } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { actKey } from './outsideWorld.ts';
import type { AskedApproval, AskedQuestion, Command, FromWorker } from './protocol.ts';

const WARNING = 'may have been done already';

/** Answers and approves whatever he is asked, and looks into the service only when he is warned. */
export class Owner {
  /** By run: the colours that the owner has answered, and of these the one that is known to be stored. */
  readonly answers = new Map<string, string[]>();
  readonly colours = new Map<string, string>();
  /** By run: the first result that he was shown. */
  readonly results = new Map<string, string>();
  readonly counts = { answers: 0, approvals: 0, warnings: 0, refusals: 0 };
  private worker: ChildProcess | undefined;
  private readonly waiting = new Map<number, () => void>();
  private lastCommand = 0;
  private readonly received: ReadonlyMap<string, number>;
  private readonly random: () => number;

  constructor(received: ReadonlyMap<string, number>, random: () => number) {
    this.received = received;
    this.random = random;
  }

  serve(worker: ChildProcess): void {
    this.worker = worker;
    this.waiting.clear();
    worker.on('message', (message: FromWorker) => {
      if (message.kind === 'done') this.waiting.get(message.command)?.();
      if (message.kind === 'approval') void this.approveStep(message);
      if (message.kind === 'question') void this.answer(message, worker);
    });
  }

  /** Resolves once the process has stored it; never when it is killed before. */
  tell(message: Command): Promise<void> {
    const command = ++this.lastCommand;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.waiting.set(command, resolve);
    if (this.worker?.connected) this.worker.send({ ...message, command }, () => {});
    return promise;
  }

  private async approveStep({ runId, stepId, result }: AskedApproval): Promise<void> {
    if (result !== undefined && !this.results.has(runId)) this.results.set(runId, result);
    await delay(this.random() * 100);
    await this.tell({ kind: 'approve', runId, stepId });
  }

  private async answer({ runId, inputId, panelType, props }: AskedQuestion, asker: ChildProcess) {
    await delay(this.random() * 15);
    // The question has gone with its process.
    if (asker !== this.worker) return;
    if (panelType === 'tool_approval') {
      const { job, to } = props.args as Record<string, unknown>;
      const isWarned = String(props.reason).includes(WARNING);
      const hasHappened = isWarned && this.received.has(actKey(job, to));
      if (isWarned) this.counts.warnings++;
      this.counts[hasHappened ? 'refusals' : 'approvals']++;
      const answer = JSON.stringify(hasHappened ? { _cancelled: true } : { action: 'approve' });
      return this.tell({ kind: 'answer', runId, inputId, answer });
    }
    // The stored answer must do.
    if (this.colours.has(runId)) return;
    const colour = `colour ${this.lastCommand}.`;
    this.answers.set(runId, [...(this.answers.get(runId) ?? []), colour]);
    await this.tell({ kind: 'answer', runId, inputId, answer: colour });
    if (!this.colours.has(runId)) this.colours.set(runId, colour);
    this.counts.answers++;
  }
}
