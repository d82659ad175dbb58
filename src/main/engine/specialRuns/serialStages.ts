/** What the stage's row keeps, or a question for the owner. The last stage's `content` is the run's answer. */
export type StageOutcome = { output: Record<string, unknown>; costUsd: number } | StageQuestion;

/** With `context`, the owner is asked to review that text. */
export interface StageQuestion {
  question: string;
  context?: string;
  options?: string[];
}

type RunStage = (runId: string, stage: string, signal: AbortSignal) => Promise<StageOutcome>;

const processes = new Map<string, RunStage>();

export async function runSerialStage(
  runId: string,
  definitionId: string,
  signal: AbortSignal,
): Promise<StageOutcome> {
  const [process = '', stage = '', version = ''] = definitionId.split(':');
  const run = processes.get(`${process}:${version}`);
  if (run) return run(runId, stage, signal);
  throw new Error(`This version of Tavrin cannot run the stage ${definitionId}. Update Tavrin, then retry.`);
}

/**
 * For runs that code carries stage by stage, without an agent. The definition of a stage is named
 * `<process>:<stage>:<version>`; `process` names the first and the last. Returns what takes it away again.
 */
export function registerSerialStages(process: `${string}:v${number}`, run: RunStage): () => void {
  processes.set(process, run);
  return () => void processes.delete(process);
}
