import { errorText, isTimeout, needsReauth, ServerWordsError } from './errorFacts.ts';
import { redactSecrets } from './redactSecrets.ts';

export type ErrorContext = 'connect' | 'callTool';

const MAX_LENGTH = 300;

/** What went wrong with a connection or a call, in one sentence for the owner. */
export function friendlyError(error: unknown, context?: ErrorContext): string {
  if (error instanceof ServerWordsError) return sanitize(error.message);
  const text = errorText(error);
  const says = (...parts: string[]) => parts.some((part) => text.includes(part));

  const unfinished = unfinishedSignIn(text);
  if (unfinished) return unfinished;
  if (isTimeout(error)) return timeoutSentence(context);
  if (says('ENOENT', 'not found', 'not installed')) {
    const command = /"([^"]+)" is not installed/.exec(text)?.[1] ?? 'The command';
    const [remedy = 'Make sure it is installed and accessible.'] =
      /Please install .+ first.*/.exec(text) ?? [];
    return `${command} is not installed or not on your PATH. ${remedy}`;
  }
  if (says('ECONNREFUSED')) {
    return 'Connection refused. The MCP server is not responding. Check that the server is running and the URL is correct.';
  }
  if (says('ECONNRESET', 'socket hang up', 'Connection closed')) {
    return 'Connection was reset. The MCP server closed the connection unexpectedly.';
  }
  if (says('ENOTFOUND', 'getaddrinfo')) {
    return 'Server not found. Check the URL and your internet connection.';
  }
  if (says('EACCES', 'permission denied')) {
    return 'Permission denied. Check file permissions for the MCP server command.';
  }
  if (says('Invalid OAuth error response', 'HTTP 403') || needsReauth(error)) {
    return 'Authentication failed. Your session may have expired — try reconnecting to re-authorize.';
  }
  return sanitize(text);
}

/** For a sign-in in the browser that the owner refused or left, which is no failure of the service. */
export function unfinishedSignIn(text: string): string | undefined {
  if (text.includes('OAuth error: access_denied')) {
    return 'Access was refused in the browser, so nothing was connected. Sign in again and allow it there to connect.';
  }
  return text.includes('OAuth authorization timed out')
    ? 'The sign-in was not finished in the browser within 2 minutes, so nothing was connected. Try again when you are ready.'
    : undefined;
}

function timeoutSentence(context: ErrorContext | undefined): string {
  switch (context) {
    case 'connect':
      return 'Connection timed out. The MCP server took too long to start. Check that the command is correct and the server is not blocked by a firewall.';
    case 'callTool':
      return 'Tool execution timed out. The MCP server did not respond in time.';
    case undefined:
      return 'Request timed out. The MCP server did not respond in time.';
  }
}

/** A foreign error text as far as it helps an owner: no secrets, no markup, no trace of the program. */
export function sanitize(text: string): string {
  const plain = redactSecrets(text)
    .replace(/^\s+at .+$/gm, '')
    .replace(/<[^<>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  if (!plain) return 'The connection failed without saying why. Try again.';
  return plain.length > MAX_LENGTH ? `${plain.slice(0, MAX_LENGTH - 1).trimEnd()}…` : plain;
}
