import type { TRPCLink } from '@trpc/client';
import type { AnyTRPCRouter } from '@trpc/server';
import { ipcLink, type ChannelRuntime, type ValueTransformer } from './ipcLink.ts';

const passThrough: ValueTransformer = { serialize: (value) => value, deserialize: (value) => value };

/** The link to the main process. Values cross it unchanged, unless the client's runtime brings a transformer. */
export function patchedIpcLink<TRouter extends AnyTRPCRouter>(): TRPCLink<TRouter> {
  return (runtime: ChannelRuntime) =>
    ipcLink<TRouter>()(Object.assign(runtime, { transformer: runtime.transformer ?? passThrough }));
}
