import type { ToolDefinition } from '#main/tools/index.ts';
import { rfpVerify } from './discovery/assessment/verifyNotice.ts';
import { startRfpProposalTool } from './proposals/startRfpProposalTool.ts';

/** The tools of this area. A new one is a line here. */
export const rfpTools: readonly ToolDefinition[] = [rfpVerify, startRfpProposalTool];
