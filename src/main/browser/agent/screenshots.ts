/*
 * Has the browser's host take a picture of the page after a step and returns the event that shows
 * it. The picture is named after the step's number in the folder of its holder, which is created
 * before the request. A missing host or a failed request gives undefined, and the caller goes on
 * without a picture.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { browserSession } from '../session/BrowserSession.ts';
import { holderFolder } from './browserFiles.ts';

const log = createLogger('browser-agent');

/** The picture of the page after a step. Never fails: the step has been done. */
export async function takeScreenshot(
  step: { connectionId: string; holder: string; seq: number },
  pageUrl: string | null,
): Promise<AgentEventOf<'browser_view'> | undefined> {
  const host = browserSession.hostFor(step.connectionId);
  if (!host) return undefined;
  const folder = holderFolder(step.holder);
  const path = join(folder, `${step.seq}.jpg`);
  try {
    await mkdir(folder, { recursive: true });
    await host.request('screenshot', { path });
    return { type: 'browser_view', ...step, path, pageUrl: pageUrl ?? '', at: timestamp() };
  } catch (err) {
    log.debug({ err }, 'browser screenshot failed (non-fatal)');
    return undefined;
  }
}
