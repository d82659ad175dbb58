import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { NeedsOwnerError } from '../errors/errorFacts.ts';
import { redactSecrets } from '../errors/redactSecrets.ts';
import { assertNotShellInterpreter, type LocalCommand } from './shellInterpreters.ts';
import { CODE_VARIABLE, formatCommandLine } from './shownCommand.ts';

const log = createLogger('command-approval');

/** The box does not scroll: more than this would push a part of the command out of sight. */
const MAX_SHOWN_CHARS = 2000;

export interface StartRequest extends LocalCommand {
  connectionId: string;
  connectionName?: string;
}

/** Lets a local command start that the owner approved; asks when it is new or has changed. */
export async function ensureStdioSpawnApproved(request: StartRequest): Promise<void> {
  const { connectionId, command } = request;
  assertNotShellInterpreter(command, request.args, request.env);
  const fingerprint = commandFingerprint(request);
  if (readApprovedHash(connectionId) === fingerprint) return;

  if (formatCommandLine(request).length + (request.connectionName?.length ?? 0) > MAX_SHOWN_CHARS) {
    throw new NeedsOwnerError(
      'This command is too long to show for approval, so it was not started. Shorten its arguments and variables, or move them into a file.',
    );
  }
  if (!(await askUser(request))) {
    log.info({ connectionId, command }, 'user declined to spawn stdio MCP server');
    const commandLine = redactSecrets(formatCommandLine({ ...request, env: {} }));
    throw new NeedsOwnerError(`Launching "${commandLine}" was declined. The connection was not started.`);
  }
  recordApproval(connectionId, fingerprint);
  log.info({ connectionId, command }, 'stdio MCP command approved');
}

/** Another program, argument or variable gives another one; the values cannot be read out of it. */
function commandFingerprint({ command, args, env }: LocalCommand): string {
  const variables = Object.entries(env).toSorted(([a], [b]) => (a < b ? -1 : 1));
  // Earlier versions asked without showing such values, so what they were answered does not count.
  const shown = variables.some(([name]) => CODE_VARIABLE.test(name)) ? ['values shown'] : [];
  return createHash('sha256')
    .update(JSON.stringify([command, args, variables, ...shown]))
    .digest('hex');
}

export function readApprovedHash(connectionId: string): string | null {
  try {
    const row = getDb()
      .select({ hash: connections.approvedCommandHash })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
    return row?.hash ?? null;
  } catch (err) {
    log.warn({ err, connectionId }, 'could not read approved command hash — will re-confirm');
    return null;
  }
}

export function recordApproval(connectionId: string, fingerprint: string): void {
  try {
    getDb()
      .update(connections)
      .set({ approvedCommandHash: fingerprint })
      .where(eq(connections.id, connectionId))
      .run();
  } catch (err) {
    log.warn({ err, connectionId }, 'could not persist stdio command approval');
  }
}

let lastQuestion: Promise<unknown> = Promise.resolve();

/** One box at a time, however many connections start at once. */
export function askUser(request: StartRequest): Promise<boolean> {
  const answer = lastQuestion.then(() =>
    ownerQuestions.confirm({
      title: 'Run a local program?',
      message: `"${request.connectionName || request.connectionId}" wants to run a program on this computer.`,
      detail: `${formatCommandLine(request)}\n\nIt will run with your full account permissions and can read and change your files. Only continue if you recognise this command and trust where the connection came from.`,
      cancelLabel: 'Cancel',
      confirmLabel: 'Run this command',
    }),
  );
  lastQuestion = answer.catch(() => {});
  return answer;
}
