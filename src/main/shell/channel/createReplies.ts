import { TRPCError as ProcedureError } from '@trpc/server';
import type { PageContents, PageFrame } from '#main/contracts/desktop.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { PROCEDURE_CHANNEL, type ProcedureReply, type RequestId } from '#shared/procedureChannel.ts';
import { buildError, raisedFailure } from './buildError.ts';
import { causesOf } from './ownerMessage.ts';

const log = createLogger('procedure-channel');

/** The answers to one request. A window that has gone away gets none, without a failure. */
export interface Replies {
  data(this: void, data: unknown): void;
  stopped(this: void): void;
  error(this: void, err: unknown): void;
}

export function createReplies(
  sender: PageContents,
  frame: PageFrame,
  request: { id: RequestId; dottedPath: string },
): Replies {
  const { id, dottedPath } = request;

  function send(reply: ProcedureReply) {
    if (sender.isDestroyed()) return;
    try {
      sender.send(PROCEDURE_CHANNEL, reply, frame);
    } catch (err) {
      if (!(err instanceof Error && /destroyed|disposed/i.test(err.message))) throw err;
    }
  }

  return {
    data: (data) => send({ id, result: { type: 'data', data } }),
    stopped: () => send({ id, result: { type: 'stopped' } }),
    error(err) {
      const failure = raisedFailure(err);
      // The window gets plain words for these, so the log has to keep the reason. A query's own error
      // repeats the values that were to be stored; the one behind it does not.
      if (!(failure instanceof ProcedureError) || reasonBehind(failure)) {
        log.error({ err: causesOf(failure).at(-1) ?? failure, path: dottedPath }, 'A procedure failed');
      }
      send({ id, error: buildError(err, dottedPath) });
    },
  };
}

/** A refusal is no failure, unless something else has caused it. */
const reasonBehind = ({ cause }: ProcedureError): unknown =>
  cause instanceof ServiceError ? cause.cause : cause;
