import { TRPCClientError, type TRPCClientRuntime, type TRPCLink } from '@trpc/client';
import type { AnyTRPCRouter } from '@trpc/server';
import { observable } from '@trpc/server/observable';
import {
  readReply,
  type ProcedureLink,
  type ProcedureReply,
  type RequestId,
} from '#shared/procedureChannel.ts';

/** Changes values on their way to the main process and back. */
interface ValueTransformer {
  serialize(value: unknown): unknown;
  deserialize(value: unknown): unknown;
}

export interface ChannelRuntime extends TRPCClientRuntime {
  transformer?: ValueTransformer;
}

/** Carries every call over the bridge, one request each, and finds the call that a reply belongs to. */
function ipcLink<TRouter extends AnyTRPCRouter>(): (
  runtime: ChannelRuntime & { transformer: ValueTransformer },
) => ReturnType<TRPCLink<TRouter>> {
  return ({ transformer }) => {
    const bridge = findBridge();
    const waiting = new Map<RequestId, (reply: ProcedureReply) => void>();
    const nextId = createIds();
    bridge.onMessage((payload) => {
      const reply = readReply(payload);
      if (reply) waiting.get(reply.id)?.(reply);
    });

    return ({ op }) =>
      observable((observer) => {
        const { type, path, signal } = op;
        const id = nextId();
        const isSubscription = type === 'subscription';

        const onAbort = () => {
          if (isSubscription) observer.complete();
          else
            observer.error(
              TRPCClientError.from(new DOMException('The request was cancelled.', 'AbortError')),
            );
        };
        if (signal?.aborted) return onAbort();
        signal?.addEventListener('abort', onAbort, { once: true });

        waiting.set(id, (reply) => {
          if ('error' in reply) {
            waiting.delete(id);
            observer.error(TRPCClientError.from({ error: transformer.deserialize(reply.error) }));
          } else if (reply.result.type === 'stopped') {
            waiting.delete(id);
            observer.next({ result: { type: 'stopped' } });
            observer.complete();
          } else {
            observer.next({ result: { type: 'data', data: transformer.deserialize(reply.result.data) } });
            if (!isSubscription) observer.complete();
          }
        });
        try {
          bridge.sendMessage({ operation: { type, path, id, input: transformer.serialize(op.input) } });
        } catch (err) {
          waiting.delete(id);
          observer.error(TRPCClientError.from(err instanceof Error ? err : new Error(String(err))));
        }

        return () => {
          signal?.removeEventListener('abort', onAbort);
          const isOpen = waiting.delete(id);
          if (isSubscription && isOpen) bridge.sendMessage({ method: 'subscription.stop', id });
        };
      });
  };
}

/**
 * Ids that no other page load has used: a reply to the page before a reload may still arrive, and must
 * not answer a request of this one.
 */
function createIds(): () => RequestId {
  let last = Math.floor(Math.random() * 2 ** 32) * 2 ** 20;
  return () => ++last;
}

function findBridge(): ProcedureLink {
  const { procedureLink } = globalThis as { procedureLink?: ProcedureLink };
  if (!procedureLink) throw new Error('This page works only in the window of Tavrin.');
  return procedureLink;
}

const passThrough: ValueTransformer = { serialize: (value) => value, deserialize: (value) => value };

/** The link to the main process. Values cross it unchanged, unless the client's runtime brings a transformer. */
export function patchedIpcLink<TRouter extends AnyTRPCRouter>(): TRPCLink<TRouter> {
  return (runtime: ChannelRuntime) =>
    ipcLink<TRouter>()(Object.assign(runtime, { transformer: runtime.transformer ?? passThrough }));
}
