import type { LlmStreamRequest } from '#main/models/index.ts';
import { service } from './service.ts';

/** How much of a tool's input and output the traces of chats keep. The tool registry knows it. */
export interface ToolTraceLimits {
  getMaxTracePayloadCharsForTool(toolName: string): number;
}

export const toolTraceLimits = service<ToolTraceLimits>('the tool registry');

/** Told once what a call cost, in US dollars; null when that never became known. */
export type SettleCall = (costUsd: number | null) => void;

/** The monthly limits of rooms. */
export interface RoomBudgets {
  /** Sets aside the most that the call can cost, and fails when that does not fit. Nothing when no room asked for the run. */
  reserveForCall(runId: string, call: LlmStreamRequest): SettleCall | undefined;
}

export const roomBudgets = service<RoomBudgets>('the budgets of rooms');
