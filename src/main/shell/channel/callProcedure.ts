import { TRPCError as ProcedureError, type AnyTRPCRouter, type AnyTRPCProcedure } from '@trpc/server';
import type { IncomingMessage } from '#shared/procedureChannel.ts';

export type Request = Extract<IncomingMessage, { kind: 'request' }>;

/** Calls that come while it is still loading wait for it, in their order. */
export type Router = AnyTRPCRouter | Promise<AnyTRPCRouter>;

const lastTurns = new WeakMap<Router, Promise<unknown>>();

/** Loads a group that is called for the first time. Later calls wait for that, so that none overtakes another. */
function withGroup(router: Router, dottedPath: string): Promise<AnyTRPCRouter> {
  const [group = ''] = dottedPath.split('.');
  const turn = Promise.allSettled([lastTurns.get(router)]).then(async () => {
    const loaded = await router;
    await loaded._def.lazy[group]?.load();
    return loaded;
  });
  lastTurns.set(router, turn);
  return turn;
}

/** Runs the procedure that a request names, with an empty context. */
export async function callProcedure(
  router: Router,
  request: Request,
  signal?: AbortSignal,
): Promise<unknown> {
  const { type, path, dottedPath, input } = request;
  const procedure = resolvePath((await withGroup(router, dottedPath))._def.record, path);
  // A stream cannot be the one answer to a query; nobody would ever end it.
  if (!procedure || (type !== 'subscription' && procedure._def.type === 'subscription')) {
    const name = type === 'subscription' ? 'subscription-procedure' : `"${type}"-procedure`;
    throw new ProcedureError({ code: 'NOT_FOUND', message: `No ${name} on path "${dottedPath}"` });
  }
  return procedure({
    ctx: {},
    getRawInput: () => Promise.resolve(input),
    path: dottedPath,
    type: procedure._def.type,
    signal,
    batchIndex: 0,
  });
}

/**
 * The procedure at a path under a record of groups. Only what the record itself holds is followed,
 * so no path leads to inherited members or into a procedure's own parts.
 */
export function resolvePath(obj: unknown, path: string | readonly string[]): AnyTRPCProcedure | undefined {
  let current = obj;
  for (const part of typeof path === 'string' ? path.split(/[.,]/) : path) {
    if (typeof current !== 'object' || current === null || !Object.hasOwn(current, part)) return undefined;
    current = (current as Record<string, unknown>)[part];
  }
  return isProcedure(current) ? current : undefined;
}

function isProcedure(value: unknown): value is AnyTRPCProcedure {
  return typeof value === 'function' && Object.hasOwn(value, '_def') && Object.hasOwn(value, 'procedure');
}
