import { initTRPC } from '@trpc/server';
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
export const procedure = t.procedure;
export { TRPCError as ProcedureError } from '@trpc/server';
