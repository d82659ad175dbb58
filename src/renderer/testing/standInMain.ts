import type { ProcedureLink } from '#shared/procedureChannel.ts';

type Answer = (input: unknown) => unknown;

interface StandInMain {
  /** Every call so far, in order. */
  calls: { path: string; input: unknown }[];
  /** Answers a path differently from now on. */
  answer: (path: string, answer: Answer) => void;
}

/**
 * Stands in for the main process: the window's real procedure client talks to it over the bridge.
 * An answer that throws reaches the window as an error with that message, and its code if it has one;
 * a path without an answer stays open.
 */
export function standInMain(answers: Record<string, Answer>): StandInMain {
  const known = new Map(Object.entries(answers));
  const calls: StandInMain['calls'] = [];
  const listeners: ((reply: unknown) => void)[] = [];
  const reply = (payload: unknown) => listeners.forEach((listener) => listener(payload));

  const link: ProcedureLink = {
    onMessage: (listener) => listeners.push(listener),
    sendMessage: (message) => {
      if (!('operation' in message)) return;
      const { id, input } = message.operation;
      const path = String(message.operation.path);
      calls.push({ path, input });
      const answer = known.get(path);
      if (!answer) return;
      Promise.resolve()
        .then(() => answer(input))
        .then(
          (data) => reply({ id, result: { type: 'data', data } }),
          ({ message, code = 'INTERNAL_SERVER_ERROR' }: Error & { code?: string }) =>
            reply({
              id,
              error: {
                message,
                code: -32603,
                data: { code, httpStatus: 500, path },
              },
            }),
        );
    },
  };
  Object.assign(globalThis, { procedureLink: link });
  return { calls, answer: (path, answer) => known.set(path, answer) };
}
