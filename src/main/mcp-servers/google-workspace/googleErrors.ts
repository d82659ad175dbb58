import { isRecord } from '#shared/isRecord.ts';

const MISSING_SCOPE = /insufficient authentication scopes|insufficientPermissions/i;

/** What went wrong, for the owner and for agents. */
export function googleErrorText(error: unknown): string {
  const message = messageOf(error);
  let advice = '';
  if (MISSING_SCOPE.test(message)) {
    advice =
      '. The Google Workspace connection was authorized before this permission was requested. Reconnect it in Settings > Connections to grant the new scope.';
  } else if (message === 'invalid_grant') {
    advice = '. Google has ended the sign-in. Reconnect Google Workspace in Settings > Connections.';
  }
  return `Google API error: ${message}${advice}`;
}

function messageOf(error: unknown): string {
  const first = firstListed(error) ?? firstListed(answerOf(error));
  if (first) return first;
  return error instanceof Error ? error.message : String(error);
}

function firstListed(holder: unknown): string | undefined {
  const list = isRecord(holder) ? holder.errors : undefined;
  const first: unknown = Array.isArray(list) ? list[0] : undefined;
  return isRecord(first) && typeof first.message === 'string' ? first.message : undefined;
}

/** Google's own description of the error, in the answer that carried it. */
function answerOf(error: unknown): unknown {
  const response = isRecord(error) ? error.response : undefined;
  const data = isRecord(response) ? response.data : undefined;
  return isRecord(data) ? data.error : undefined;
}

/** The data of an answer; null when Google no longer has what was asked for. */
export async function orGone<T>(request: Promise<{ data: T }>): Promise<T | null> {
  try {
    return (await request).data;
  } catch (error) {
    if (isRecord(error) && error.status === 404) return null;
    throw error;
  }
}
