import { z } from 'zod';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';

/** Creates one kind of thing. Refusals are answers with an `error`. */
export type OutputOperation = (payload: ToolInput, context: ToolExecutionContext) => unknown;

/** Anything but "always" leaves it to the relevance. */
export const activationMode = z
  .unknown()
  .optional()
  .transform((mode) => (mode === 'always' ? 'always' : 'when_relevant'));

/** The runs and chats that a thing came from. */
export const originOf = ({ task }: ToolExecutionContext) => ({
  createdBySessionId: task.sessionId ?? null,
  createdByRunId: task.runId ?? null,
});
