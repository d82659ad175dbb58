import { initTRPC, TRPCError as ProcedureError } from '@trpc/server';
import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import type { ProcedureErrorRecord } from '#shared/procedureChannel.ts';

const t = initTRPC.create({
  isServer: true,
  // The channel builds the record that the window reads; this tells the window's client its type.
  errorFormatter: ({ shape }): ProcedureErrorRecord => ({
    ...shape,
    data: { ...shape.data, path: shape.data.path ?? '' },
  }),
});

/**
 * What every procedure group is made of. Groups stand in a file each; index.ts only lists them.
 * A subscription is an async generator that ends when its `signal` aborts.
 */
export const router = t.router;
export { ProcedureError };

/** Its refusals reach the window with the code and the sentence that the service gave them. */
export const procedure = t.procedure.use(async ({ next }) => {
  const result = await next();
  const cause = result.ok ? undefined : result.error.cause;
  if (cause instanceof ServiceError) {
    throw new ProcedureError({ code: cause.code, message: cause.message, cause });
  }
  return result;
});

export const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));
export const inRoom = inWorkspace.input(z.object({ programId: z.string() }));
