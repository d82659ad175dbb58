import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { redactSecrets } from '../errors/redactSecrets.ts';
import { ownerQuestions } from '#main/contracts/ownerQuestions.ts';

const log = createLogger('command-approval');

export interface LocalCommand {
  command: string;
  args: string[];
  env: Record<string, string>;
}

export interface StartRequest extends LocalCommand {
  connectionId: string;
  connectionName?: string;
}

const SHELL_INTERPRETERS: ReadonlySet<string> = new Set(
  (
    'sh bash dash ash zsh ksh mksh csh tcsh fish nu busybox toybox ' +
    'cmd command powershell pwsh wscript cscript osascript'
  ).split(' '),
);

/** Lets a local command start that the owner approved; asks when it is new or has changed. */
export async function ensureStdioSpawnApproved(request: StartRequest): Promise<void> {
  const { connectionId, command } = request;
  assertNotShellInterpreter(command);
  const fingerprint = commandFingerprint(request);
  if (readApprovedHash(connectionId) === fingerprint) return;

  if (!(await askUser(request))) {
    log.info({ connectionId, command }, 'user declined to spawn stdio MCP server');
    const commandLine = redactSecrets(formatCommandLine(request));
    throw new Error(`Launching "${commandLine}" was declined. The connection was not started.`);
  }
  recordApproval(connectionId, fingerprint);
  log.info({ connectionId, command }, 'stdio MCP command approved');
}

export function assertNotShellInterpreter(command: string): void {
  const name = commandBasename(command);
  if (!SHELL_INTERPRETERS.has(name)) return;
  throw new Error(
    `Refusing to launch MCP server via "${name}". A shell interpreter can run anything, so approving it ` +
      "approves everything. Point the connection at the server's own executable instead, such as node, npx, " +
      'uvx, python or docker.',
  );
}

/** The program's name, whatever folder, ending or version number it is called with. */
function commandBasename(command: string): string {
  const name = command.trim().split(/[\\/]/).at(-1) ?? '';
  return name
    .toLowerCase()
    .replace(/\.(exe|com|bat|cmd)[. ]*$/, '')
    .replace(/-?\d+(\.\d+)*$/, '');
}

/** Another program, argument or variable gives another one; the values cannot be read out of it. */
function commandFingerprint({ command, args, env }: LocalCommand): string {
  const variables = Object.entries(env).toSorted(([a], [b]) => (a < b ? -1 : 1));
  return createHash('sha256')
    .update(JSON.stringify([command, args, variables]))
    .digest('hex');
}

/** On one line, as it would be typed. Of the variables only the names are shown. */
function formatCommandLine({ command, args, env }: LocalCommand): string {
  const variables = Object.keys(env).map((name) => `${quote(name)}=…`);
  return [...variables, ...[command, ...args].map(quote)].join(' ');
}

/** Nothing in an argument may look like the text around it: no line breaks, no reversed writing. */
function quote(text: string): string {
  if (/^[\w@%+=:,./\\-]+$/.test(text)) return text;
  return JSON.stringify(text).replace(
    /[\p{C}\p{Zl}\p{Zp}]/gu,
    (character) => `\\u{${character.codePointAt(0)?.toString(16)}}`,
  );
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
