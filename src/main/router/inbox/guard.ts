import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import { inboxCardsOn } from '#main/programs/inbox/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure } from '../procedure.ts';

function assertOn(workspaceId: string): void {
  if (inboxCardsOn(workspaceId)) return;
  const message = 'The Inbox ledger is off in this workspace.';
  throw new ServiceError('PRECONDITION_FAILED', message);
}

/** Runs only while the ledger is on. A refused action reaches the window with its sentence. */
export const inboxProcedure = procedure
  .input(z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) }))
  .use(({ input, next }) => {
    assertOn(input.workspaceId);
    return next();
  });

export const onRow = inboxProcedure.input(z.object({ rowId: z.string().min(1) }));
