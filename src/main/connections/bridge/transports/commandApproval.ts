import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { NeedsOwnerError } from '../errors/errorFacts.ts';
import { redactSecrets } from '../errors/redactSecrets.ts';
import { ownerQuestions } from '#main/contracts/ownerQuestions.ts';
import { isDrawn, wordsOf } from '../secrets/secretParts.ts';
import { assertNotShellInterpreter, type LocalCommand } from './shellInterpreters.ts';

const log = createLogger('command-approval');

export interface StartRequest extends LocalCommand {
  connectionId: string;
  connectionName?: string;
}

/** Variables that load or choose code. */
const CODE_VARIABLE =
  /^(NODE_|LD_|DYLD_|PYTHON|npm_config_|UV_|PIP_|YARN_|PNPM_|BUN_|DENO_|COREPACK_|PERL|RUBY|GEM_|JAVA_|JDK_|DOTNET_|DOCKER_|GIT_|BASH_)|(PATH|PATHEXT|OPTIONS|OPTS?|HOME|SHELL)$/i;

/** By its last word: `TOKEN_COMMAND` names a program. */
const SECRET_VARIABLE =
  /(token|secret|password|passwd|passphrase|apikey|(^|_)(key|pass|pwd|pat|pin|auth|authorization|cookie|credentials?))(_\d+)?$/;

/** Lets a local command start that the owner approved; asks when it is new or has changed. */
export async function ensureStdioSpawnApproved(request: StartRequest): Promise<void> {
  const { connectionId, command } = request;
  assertNotShellInterpreter(command, request.args, request.env);
  const fingerprint = commandFingerprint(request);
  if (readApprovedHash(connectionId) === fingerprint) return;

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

/** On one line, as it would be typed. No argument is left out: any of them may choose what runs. */
function formatCommandLine({ command, args, env }: LocalCommand): string {
  const variables = Object.entries(env).map(([name, value]) => `${quote(name)}=${shownValue(name, value)}`);
  return [...variables, ...[command, ...args].map(quote)].join(' ');
}

/** Whatever is hidden could hide code, so only what is surely a secret is. */
function shownValue(name: string, value: string): string {
  const choosesCode = CODE_VARIABLE.test(name);
  const mayBeKey = !choosesCode || /^\w[\w+/=-]*$/.test(value);
  if (mayBeKey && SECRET_VARIABLE.test(wordsOf(name))) return '…';
  if (!choosesCode && isDrawn(value) && !/[./|:]/.test(value)) return '…';
  const shown = value.replace(/^([a-z][\w+.-]*:\/\/[\w.%-]*:)[^\s/\\?#]+@/i, '$1…@');
  return quote(
    choosesCode
      ? shown
      : shown.replace(/([?&;][\w-]*(?:key|token|secret|password|pwd)=)[\w%+.=!-]+/gi, '$1…'),
  );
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
