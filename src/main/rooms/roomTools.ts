import type { ToolDefinition } from '#main/tools/index.ts';
import { publishRoomArtifactTool } from './artifacts/publishRoomArtifactTool.ts';
import { finishCardActionTool } from './cards/actions/finishCardAction.ts';
import { leaveCardUnchangedTool, recordRoomAnswersTool } from './cards/answers/cardRunTools.ts';
import { publishRoomResultTool } from './cards/publishing/publishRoomResultTool.ts';
import { sendRoomReplyTool } from './cards/replies/sendRoomReplyTool.ts';
import { proposeWorkflowWebAccessTool } from './jobs/webAccess.ts';
import { startSourceReviewTool } from './requests/startSourceReviewTool.ts';
import { reviewTools } from './reviews/reviewTools.ts';
import { setupTools } from './setup/interview/setupTools.ts';
import { saveSetupAnswerTool } from './setup/packAnswerTool.ts';
import { workspaceTools } from './workspace/workspaceTools.ts';
import { scanSourceTool } from './jobs/background/scanSourceTool.ts';
import { plannedWorkTools } from './jobs/planned/plannedWorkTools.ts';

/** The tools of this area. A new one is a line here. */
export const roomTools: readonly ToolDefinition[] = [
  ...workspaceTools,
  ...setupTools,
  saveSetupAnswerTool,
  publishRoomResultTool,
  recordRoomAnswersTool,
  leaveCardUnchangedTool,
  sendRoomReplyTool,
  finishCardActionTool,
  publishRoomArtifactTool,
  startSourceReviewTool,
  ...reviewTools,
  scanSourceTool,
  ...plannedWorkTools,
  proposeWorkflowWebAccessTool,
];
