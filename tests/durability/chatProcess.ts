/*
 * Runs chats for a parent process and plays the owner's part in their approvals. Each message from
 * the parent makes sure that the session exists, follows the session's events and sends the
 * content to the agent. Approval panels are answered here at once, and the warnings seen go back
 * to the parent when the turn completes or fails. Meanwhile a copy of the data folder is kept as
 * it stood at the last `fsyncSync`, for the parent to restore.
 */
import fs, { cpSync, mkdirSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as delay } from 'node:timers/promises';
import { dirname } from 'node:path';
import { chatSessions, getDb, timestamp } from '#main/db/index.ts';
import { startOwnerGates } from '#main/engine/index.ts';
import { sendChatMessage, agentRuntime } from '#main/runtime/index.ts';
import { chatChannel } from '#shared/schemas/agentEvent.ts';
import { startAgents } from './engineProcess.ts';
import type { FromWorker, SaidInChat } from './protocol.ts';

/** Longer than a message takes to reach its agent: it is there before its connection. */
const LATE_MS = 1000;

const report = (message: FromWorker) => process.send?.(message);

/** Chats with an owner who declines whatever may have been done already. */
export async function start(dbPath: string, shopUrl: string, diskPath: string): Promise<void> {
  // Before the agents start, so that what they bring onto the disk is copied from the beginning.
  keepWhatIsOnDisk(dirname(dbPath), diskPath);
  const connect = startAgents(dbPath, shopUrl);
  startOwnerGates();
  process.on('message', (message: SaidInChat) => void say(message));
  report({ kind: 'ready' });
  await delay(LATE_MS);
  await connect();
}

/** After a power cut nothing is certain but what was brought onto the disk. */
function keepWhatIsOnDisk(dataDir: string, diskPath: string): void {
  const { fsyncSync } = fs;
  // The real sync comes first, then the whole folder is copied over the last copy, not just the
  // synced file.
  fs.fsyncSync = (file) => {
    fsyncSync(file);
    mkdirSync(diskPath, { recursive: true });
    cpSync(dataDir, diskPath, { recursive: true });
  };
  // Without this, modules that import `fsyncSync` by name would keep the original function and no
  // copy would be made.
  syncBuiltinESMExports();
}

async function say({ sessionId, content }: SaidInChat): Promise<void> {
  const now = timestamp();
  const chat = { id: sessionId, workspaceId: 'default', createdAt: now, updatedAt: now };
  // After a restart the session is already stored, and the second message must go on in it.
  getDb().insert(chatSessions).values(chat).onConflictDoNothing().run();
  const warnings: string[] = [];
  // Subscribed before the message is sent, so that no early event is missed.
  agentRuntime.on(chatChannel(sessionId), (event) => {
    if (event.type === 'ui_panel') {
      // A panel without a reason gives the text `undefined`, which holds no warning, and is
      // approved.
      const reason = String(event.props.reason);
      const isWarned = reason.includes('may have been done already');
      if (isWarned) warnings.push(reason);
      const answer = isWarned ? { _cancelled: true } : { action: 'approve' };
      agentRuntime.provideInput(event.inputId, JSON.stringify(answer), sessionId);
    }
    // An error ends the turn as well; otherwise the parent would wait for an answer that never
    // comes.
    if (event.type === 'complete' || event.type === 'error') report({ kind: 'answered', warnings });
  });
  await sendChatMessage({
    workspaceId: 'default',
    sessionId,
    content,
    modelOverride: 'claude-sonnet-4-6',
  });
}
