import { runExecutors, type RunExecutors, type StageOutcome } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';

type RunStage = (runId: string, stage: string, signal: AbortSignal) => Promise<StageOutcome>;

const processes = new Map<string, RunStage>();

const serialStages: RunExecutors = {
  async runSerialStage(runId, definitionId, signal) {
    const [process = '', stage = '', version = ''] = definitionId.split(':');
    const run = processes.get(`${process}:${version}`);
    if (run) return run(runId, stage, signal);
    throw new Error(
      `This version of Tavrin cannot run the stage ${definitionId}. Update Tavrin, then retry.`,
    );
  },
};

/**
 * For runs that code carries stage by stage, without an agent. The definition of a stage is named
 * `<process>:<stage>:<version>`; `process` names the first and the last. Returns what takes it away again.
 */
export function registerSerialStages(process: `${string}:v${number}`, run: RunStage): () => void {
  processes.set(process, run);
  const takeBack = provide(runExecutors, serialStages);
  return () => {
    processes.delete(process);
    takeBack();
  };
}
