/*
 * Registers the playbook checks and the run functions under their two contracts, so that callers
 * can reach them without importing this folder. Each registration yields a function that takes it
 * back, and the caller gets one function that runs both.
 */
import { playbookChecks } from '#main/contracts/playbookChecks.ts';
import { playbookRuns } from '#main/contracts/playbookRuns.ts';
import { provide } from '#main/contracts/service.ts';
import { summarizeRunEvidence, decideRunOutputDocument } from '#main/tools/index.ts';
import { prepareRun } from './prepareRun.ts';
import { resolveAvailableTools, resolvePlaybookAgent } from './validation/playbookAgent.ts';
import { resolveShape } from './validation/playbookShape.ts';
import { validatePlaybook } from './validation/validatePlaybook.ts';

/** Lets the areas below check playbooks and run them. */
export function startPlaybookRuns(): () => void {
  const withdraw = [
    provide(playbookChecks, {
      // The arrow hands on one argument only; anything more that a caller passes is dropped.
      validatePlaybook: (input) => validatePlaybook(input),
      resolvePlaybookShape: (input) => resolveShape(input),
      resolvePlaybookAgent,
      resolveAvailableTools,
    }),
    provide(playbookRuns, {
      prepareRun,
      decideRunOutputDocument,
      summarizeRunEvidence: (trace) => summarizeRunEvidence(trace),
    }),
  ];
  return () => withdraw.forEach((takeBack) => takeBack());
}
