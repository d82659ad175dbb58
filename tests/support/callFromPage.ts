/*
 * Sends one operation over the page's `procedureLink`, waits for its reply, and hands back the
 * data or throws the error's message.
 */
import type { Page } from 'puppeteer-core';
import type { ProcedureLink, ProcedureReply, ProcedureType } from '#shared/procedureChannel.ts';

/** Calls a procedure the way the window does. */
export async function callFromPage(
  page: Page,
  type: ProcedureType,
  path: string,
  input?: unknown,
): Promise<unknown> {
  const reply = (await page.evaluate(
    (operation) =>
      new Promise<unknown>((resolve) => {
        const { procedureLink } = globalThis as unknown as { procedureLink: ProcedureLink };
        const id = `test-${Math.random()}`;
        procedureLink.onMessage((answer) => {
          // Replies to other operations can reach this listener too, so only the matching id
          // settles the promise.
          if ((answer as { id: unknown }).id === id) resolve(answer);
        });
        procedureLink.sendMessage({ operation: { ...operation, id } });
      }),
    { type, path, input },
  )) as ProcedureReply;
  if ('error' in reply) throw new Error(reply.error.message);
  // A result without data gives undefined.
  return 'data' in reply.result ? reply.result.data : undefined;
}
