/*
 * Cuts a chat off in the middle of each approved tool's act, and checks that the next process
 * warns the owner before repeating it. The shop takes the act but never confirms it, which holds
 * the chat at that point until the kill. The new process is told to go on, the model asks for the
 * same act in other words, and the owner's side must have seen exactly one warning. The same
 * process then takes the next tool, so each life but the first and last sees the end of one chat
 * and the start of another.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startModelStandIns, type ModelRequest, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { listOf } from '#tests/support/standIns/protocol.ts';
import { startShop } from './outsideWorld.ts';
import { kill, PATIENCE_MS, preloadWorkers, ready } from './processes.ts';
import { APPROVED_TOOLS, CONNECTION_ID, type FromWorker, type SaidInChat } from './protocol.ts';

/** Does what the chat was last asked to, in other words each time, and nothing more once it has an answer. */
function playAgent({ body, tools }: ModelRequest): Part[] {
  // The whole conversation is searched for the order, so the model still knows it after `Go on`.
  // From then on it names `Ada Berg` instead of `Ada`, so that a repeat cannot be recognised by
  // equal arguments. A last message with a tool result ends the turn.
  const messages = listOf(body.messages);
  const [, tool, job] = /Do (\w+) for (\w+)/.exec(JSON.stringify(messages)) ?? [];
  if (!tool || tools.length === 0) return ['{}'];
  const isAnswered = listOf(messages.at(-1)?.content).some(({ type }) => type === 'tool_result');
  const to = JSON.stringify(messages).includes('Go on') ? 'Ada Berg' : 'Ada';
  return isAnswered ? ['Done.'] : [{ calls: [{ name: `mcp_${CONNECTION_ID}_${tool}`, input: { job, to } }] }];
}

it(
  'a chat that is cut off in the middle of an act does not do it again unasked, not even after a power cut',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-chats-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const [dataDir, disk] = [join(folder, 'data'), join(folder, 'disk')];
    mkdirSync(dataDir);
    // Replaced in each round, as the shop is started once and must wake whichever round is
    // waiting.
    let strike = () => {};
    const shop = await startShop(() => {
      strike();
      return new Promise(() => {});
    });
    onTestFinished(() => shop.stop());
    const models = await startModelStandIns({ answer: playAgent });
    onTestFinished(() => models.stop());
    const nextWorker = preloadWorkers(
      new URL('chatProcess.ts', import.meta.url),
      [join(dataDir, 'workspace.db'), shop.url, disk],
      models.env,
      APPROVED_TOOLS.length + 1,
    );
    const start = async () => {
      const worker = nextWorker();
      await ready(worker);
      return {
        worker,
        // The listener is there before anything is said, and the first answer settles the promise.
        // That is enough, because each life is asked for an answer only once.
        say: (message: SaidInChat) => worker.send(message),
        answered: new Promise<string[]>((resolve) => {
          worker.on('message', (told: FromWorker) => told.kind === 'answered' && resolve(told.warnings));
        }),
      };
    };

    let life = await start();
    for (const [place, tool] of APPROVED_TOOLS.entries()) {
      const { promise: struck, resolve } = Promise.withResolvers<void>();
      strike = resolve;
      const sessionId = `chat-${place}`;
      life.say({ sessionId, content: `Do ${tool} for job${place}` });
      await struck;
      await kill(life.worker);
      const isPowerCut = place === 0;
      // Puts the folder back to its state at the last `fsyncSync`. The `-shm` file is left behind,
      // since SQLite rebuilds it from the write-ahead log.
      if (isPowerCut) {
        rmSync(dataDir, { recursive: true });
        cpSync(disk, dataDir, { recursive: true, filter: (file) => !file.endsWith('-shm') });
      }
      life = await start();
      life.say({ sessionId, content: 'Go on' });
      expect(await life.answered).toHaveLength(1);
    }
    await kill(life.worker);
    // One entry of 1 for each tool. A repeat would raise a count to 2 or, under the other name,
    // add an entry.
    expect([...shop.received.values()]).toEqual(APPROVED_TOOLS.map(() => 1));
  },
  3 * PATIENCE_MS,
);
