/** The organization's shared items: its answers as errors for the owner, and their bytes to and from its storage. */
import { z } from 'zod';
import { orgFetch } from '#main/connections/index.ts';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { parseStored } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { MAX_PLUGIN_BYTES, TRANSFER_TIMEOUT_MS } from '../limits.ts';

const log = createLogger('organization');

const SERVICE_FAULT = 'Something went wrong on Tavrin’s side. Try again.';

const CODES: Partial<Record<number, ServiceError['code']>> = {
  400: 'BAD_REQUEST',
  401: 'UNAUTHORIZED',
  403: 'FORBIDDEN',
  404: 'NOT_FOUND',
  409: 'CONFLICT',
  412: 'PRECONDITION_FAILED',
  413: 'PAYLOAD_TOO_LARGE',
  429: 'TOO_MANY_REQUESTS',
};

const TicketSchema = z.object({
  url: z.string(),
  headers: z.record(z.string(), z.string()).default({}),
  sharedId: z.string(),
  uploadId: z.string(),
});

const OrganizationListSchema = z.looseObject({
  org: z.looseObject({ id: z.string(), name: z.string(), memberCount: z.number() }).nullish(),
  enabled: z.boolean(),
  docs: z.array(
    z.looseObject({
      id: z.string(),
      kind: z.string(),
      title: z.string(),
      sharedAt: z.string(),
      sharedBy: z.looseObject({ name: z.string() }),
      mine: z.boolean(),
    }),
  ),
});
export type OrganizationList = z.infer<typeof OrganizationListSchema>;

export async function failure(response: Response): Promise<ServiceError> {
  const body: unknown = await response.json().catch(() => null);
  const told = response.status < 500 && isRecord(body) && typeof body.error === 'string' ? body.error : '';
  return new ServiceError(CODES[response.status] ?? 'INTERNAL_SERVER_ERROR', told || SERVICE_FAULT);
}

export async function requireOk(response: Response | null): Promise<Response> {
  if (!response) throw new ServiceError('UNAUTHORIZED', 'Sign in to share with your organization.');
  if (!response.ok) throw await failure(response);
  return response;
}

/** What an answer says, when it is OK and has the expected form. */
export async function answerOf<Answer>(
  response: Response | null,
  schema: z.ZodType<Answer>,
): Promise<Answer> {
  const { data, error } = schema.safeParse(await (await requireOk(response)).json().catch(() => null));
  if (error) throw new ServiceError('INTERNAL_SERVER_ERROR', SERVICE_FAULT, { cause: error });
  return data;
}

type Direction = 'upload' | 'download';

const CHECK_CONNECTION = 'Check your connection and try again.';
const unfinished = (what: Direction, advice: string, cause?: unknown) =>
  new ServiceError(
    'INTERNAL_SERVER_ERROR',
    `${what === 'upload' ? 'Upload' : 'Download'} didn't finish. ${advice}`,
    { cause },
  );

/** The address and the ticket's headers carry the authority: the account's token is not sent. */
export async function transfer(url: string, settings: RequestInit, what: Direction): Promise<Response> {
  const send = () => fetch(url, { ...settings, signal: AbortSignal.timeout(TRANSFER_TIMEOUT_MS) });
  const response = await send()
    .catch(() => {
      log.warn({ what }, 'transfer failed once; retrying');
      return send();
    })
    .catch((err: unknown) => {
      log.warn({ err, what }, 'transfer failed');
      throw unfinished(what, CHECK_CONNECTION, err);
    });
  if (response.ok) return response;
  log.warn({ what, status: response.status }, 'the bucket refused the transfer');
  throw unfinished(what, 'Try again.');
}

/** Null when the earlier share can no longer be replaced: nothing was uploaded then. */
export async function uploadBytes(
  kind: string,
  bytes: Uint8Array,
  replaceId?: string,
): Promise<{ sharedId: string; uploadId: string } | null> {
  const body = { kind, bytes: bytes.length, replaceId };
  const response = await orgFetch('/shared-docs/uploads', { method: 'POST', body });
  if (replaceId && (response?.status === 404 || response?.status === 403)) return null;
  const { url, headers, sharedId, uploadId } = await answerOf(response, TicketSchema);
  await transfer(url, { method: 'PUT', headers, body: new Uint8Array(bytes) }, 'upload');
  return { sharedId, uploadId };
}

export async function downloadBytes(url: string): Promise<Buffer> {
  const { body } = await transfer(url, {}, 'download');
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
      size += chunk.length;
      if (size > MAX_PLUGIN_BYTES) break;
      chunks.push(chunk);
    }
  } catch (cause) {
    throw unfinished('download', CHECK_CONNECTION, cause);
  }
  if (size <= MAX_PLUGIN_BYTES) return Buffer.concat(chunks);
  throw new ServiceError(
    'PAYLOAD_TOO_LARGE',
    'This item is too large to add. Ask whoever shared it for a smaller one.',
  );
}

const SharedRecordSchema = z.object({
  id: z.string(),
  kind: z.string(),
  title: z.string(),
  folder: z.string().nullish(),
  contentFormat: z.string(),
  sharedAt: z.string(),
  sharedBy: z.object({ name: z.string() }),
  downloadUrl: z.string(),
});

const itemPath = (sharedId: string) => `/shared-docs/${encodeURIComponent(sharedId)}`;

export async function fetchRecord(sharedId: string, isPreview: boolean) {
  const response = await orgFetch(`${itemPath(sharedId)}?transfer=url${isPreview ? '&preview=1' : ''}`);
  return (await answerOf(response, z.object({ doc: SharedRecordSchema }))).doc;
}

/** The service decides whether this member may. */
export async function removeItem(sharedId: string): Promise<{ ok: true }> {
  await requireOk(await orgFetch(itemPath(sharedId), { method: 'DELETE' }));
  return { ok: true };
}

/** Null when nobody is signed in. */
export async function fetchList(kinds: readonly string[] = []): Promise<OrganizationList | null> {
  const query = kinds.length > 0 ? `?kinds=${kinds.map(encodeURIComponent).join(',')}` : '';
  const response = await orgFetch(`/shared-docs${query}`);
  return response && answerOf(response, OrganizationListSchema);
}

/** What a workspace remembers of the organization: JSON objects among its settings. A damaged one counts as empty. */
export const readMap = (workspaceId: string, setting: string): Record<string, unknown> =>
  parseStored(z.record(z.string(), z.unknown()), getSetting(workspaceId, setting)) ?? {};

export const writeEntry = (workspaceId: string, setting: string, key: string, entry: unknown): void =>
  upsertSetting(workspaceId, setting, JSON.stringify({ ...readMap(workspaceId, setting), [key]: entry }));
