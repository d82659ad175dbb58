import type { AnyTRPCProcedure } from '@trpc/server';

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
