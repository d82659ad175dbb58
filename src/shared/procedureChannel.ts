import type { TRPC_ERROR_CODE_KEY } from '@trpc/server/rpc';
import { isRecord } from './isRecord.ts';

/** The bridge's channel for procedure calls and their replies, in both directions. */
export const PROCEDURE_CHANNEL = 'procedures';

/** The page's end of the channel, as the bridge exposes it. */
export interface ProcedureLink {
  sendMessage(message: ProcedureRequest | StopMessage): void;
  onMessage(callback: (reply: unknown) => void): void;
}

export type ProcedureType = 'query' | 'mutation' | 'subscription';

/** Chosen by the window and echoed in every reply to the request. */
export type RequestId = number | string;

export interface ProcedureRequest {
  operation: { type: ProcedureType; path: string | string[]; id: RequestId; input?: unknown };
}

export interface StopMessage {
  method: 'subscription.stop';
  id: RequestId;
}

export interface ProcedureErrorRecord {
  /** Written for the owner. */
  message: string;
  code: number;
  data: { code: TRPC_ERROR_CODE_KEY; httpStatus: number; path: string; cause?: unknown };
}

export type ProcedureReply =
  | { id: RequestId; result: { type: 'data'; data?: unknown } }
  | { id: RequestId; result: { type: 'stopped' } }
  | { id: RequestId; error: ProcedureErrorRecord };

export type IncomingMessage =
  | { kind: 'stop'; id: RequestId }
  | {
      kind: 'request';
      id: RequestId;
      type: ProcedureType;
      path: string | string[];
      dottedPath: string;
      input: unknown;
    }
  | { kind: 'unreadable'; id: RequestId; dottedPath: string };

/** Reads a message of a page. Nothing about it is taken for granted, and no value makes this fail. */
export function readMessage(payload: unknown): IncomingMessage {
  try {
    if (!isRecord(payload)) return { kind: 'unreadable', id: 0, dottedPath: '' };
    if (payload.method === 'subscription.stop') return { kind: 'stop', id: readId(payload.id) };
    const operation = isRecord(payload.operation) ? payload.operation : {};
    const { type, path, input } = operation;
    const id = readId(operation.id);
    if (!isPath(path)) return { kind: 'unreadable', id, dottedPath: '' };
    const dottedPath = typeof path === 'string' ? path.replaceAll(',', '.') : path.join('.');
    if (!isProcedureType(type)) return { kind: 'unreadable', id, dottedPath };
    return { kind: 'request', id, type, path, dottedPath, input };
  } catch {
    return { kind: 'unreadable', id: 0, dottedPath: '' };
  }
}

/** Reads a message of the main process; null for one that answers nothing. */
export function readReply(payload: unknown): ProcedureReply | null {
  if (!isRecord(payload) || (typeof payload.id !== 'number' && typeof payload.id !== 'string')) return null;
  const { id, result, error } = payload;
  if (isErrorRecord(error)) return { id, error };
  if (!isRecord(result)) return null;
  if (result.type === 'data') return { id, result: { type: 'data', data: result.data } };
  return result.type === 'stopped' ? { id, result: { type: 'stopped' } } : null;
}

function isPath(value: unknown): value is string | string[] {
  return (
    typeof value === 'string' || (Array.isArray(value) && value.every((part) => typeof part === 'string'))
  );
}

function isProcedureType(value: unknown): value is ProcedureType {
  return value === 'query' || value === 'mutation' || value === 'subscription';
}

/** An id that cannot be read counts as 0, which no window gives to a request. */
function readId(value: unknown): RequestId {
  return typeof value === 'string' || Number.isFinite(value) ? (value as RequestId) : 0;
}

function isErrorRecord(value: unknown): value is ProcedureErrorRecord {
  return (
    isRecord(value) &&
    typeof value.message === 'string' &&
    typeof value.code === 'number' &&
    isRecord(value.data)
  );
}
