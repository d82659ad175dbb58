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

/** Whether the owner notices what is set up, or has approved it. A mail or a page may have asked for it. */
export const isBeforeOwner = ({
  task,
  approved = false,
}: Pick<ToolExecutionContext, 'task' | 'approved'>): boolean =>
  approved || (!task.unattended && !task.startedByItself && !task.isSubAgent);

/** Into every prompt goes only what the owner could see being added. */
export const activationFor = (context: ToolExecutionContext, wanted: 'always' | 'when_relevant') =>
  isBeforeOwner(context) ? wanted : 'when_relevant';
