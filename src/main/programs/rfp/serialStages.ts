/*
 * Sends a serial stage to the function that runs it, chosen by its definition id. Two stages are
 * matched by their whole id, the proposal stages by process and version.
 */
import type { RunExecutors } from '#main/contracts/engine.ts';
import { SEND_BRIEF_STAGE, sendBrief } from './brief/emailBrief.ts';
import { RFP_CONVERSATION_STAGE } from './pilot/coordinator/playbook.ts';
import { executeRfpConversationStage } from './pilot/coordinator/stage.ts';
import { runProposalStage } from './proposals/stages.ts';

/** A stage's definition is named `<process>:<stage>:<version>`. */
export const serialStages: RunExecutors = {
  async runSerialStage(runId, definitionId, signal) {
    const [process, stageId = '', version] = definitionId.split(':');
    if (definitionId === SEND_BRIEF_STAGE) return sendBrief(runId, signal);
    // 'rfp-proposal:x:v1' passes on 'x' unchecked, so an unknown stage name is left to
    // `runProposalStage`; any other version falls through to the error.
    if (process === 'rfp-proposal' && version === 'v1') return runProposalStage(runId, stageId, signal);
    if (definitionId === RFP_CONVERSATION_STAGE.definitionId)
      return executeRfpConversationStage(runId, signal);
    throw new Error(
      `This version of Tavrin cannot run the stage ${definitionId}. Update Tavrin, then retry.`,
    );
  },
};
