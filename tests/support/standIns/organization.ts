/** An online account service with one organization of two members, and the storage behind its upload tickets. */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';

/**
 * The id is the lower-cased name, so 'Ada' becomes 'ada', the same as her key in MEMBERS. It also
 * serves as her refresh token, which makes the match between id and key matter.
 */
const member = (name: string) => ({
  id: name.toLowerCase(),
  name,
  email: `${name.toLowerCase()}@signworks.example`,
  emailVerified: true,
  avatarUrl: null,
});
export const MEMBERS = { ada: member('Ada'), ben: member('Ben') };
export type MemberId = keyof typeof MEMBERS;

interface Details {
  kind: string;
  title: string;
  folder: string;
  contentFormat: string;
}
type Item = Details & { id: string; owner: MemberId; sharedAt: string; content: Buffer };
type Sent = Details & {
  bytes: number;
  replaceId?: string;
  sharedId: string;
  uploadId: string;
  refreshToken: string;
};
type Answer = [status: number, body: unknown];

/**
 * Sharing takes three requests: a POST to `uploads` for a ticket, the bytes sent to the ticket's
 * address, then a POST that names the uploadId and sharedId. Items, uploads and sessions live in
 * this call, so two organizations started side by side share nothing.
 */
export async function startOrganization() {
  const items = new Map<string, Item>();
  const uploads = new Map<string, { sharedId: string; size: number; content?: Buffer }>();
  const sessions = new Map<string, MemberId>();
  let lastTime = 0;

  const state = {
    url: '',
    enabled: true,
    /** As if an earlier share had gone between the list and the upload. */
    refusesReplacing: false,
    items,
    // The middle part of the token is readable JSON with an expiry one hour ahead. The random
    // session keeps two tokens from the same second apart; otherwise they would be one key in
    // `sessions`. Earlier tokens stay valid until revokeTokens.
    tokensOf(id: MemberId) {
      const claims = { exp: Math.floor(Date.now() / 1000) + 3600, session: randomUUID() };
      const accessToken = `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;
      sessions.set(accessToken, id);
      return { accessToken, refreshToken: id };
    },
    /** Every access token is answered with 401 from now on, although it has not expired. */
    revokeTokens: () => sessions.clear(),
    /** Shares as a member's own program would, or as a forged one. */
    put(owner: MemberId, details: Details, content: Buffer, id: string = randomUUID()): Item {
      // Makes sharedAt strictly increasing, so that order by time is unambiguous. If the last time
      // was 1000 and the clock still reads 1000, this item gets 1001.
      lastTime = Math.max(Date.now(), lastTime + 1);
      const item = { ...details, id, owner, content, sharedAt: new Date(lastTime).toISOString() };
      items.set(id, item);
      return item;
    },
    stop: () => server.close().closeAllConnections(),
  };

  const recordOf = ({ content: _content, owner, ...item }: Item, viewer: MemberId) => ({
    ...item,
    sharedBy: { name: MEMBERS[owner].name },
    mine: owner === viewer,
  });

  // The id means two things here: GET looks for a shared item, while other methods look for an
  // upload ticket.
  function storage({ method, headers }: IncomingMessage, id: string, content: Buffer): Answer {
    if (headers.authorization) return [400, 'Only one way of authorization is allowed'];
    if (method === 'GET') return items.has(id) ? [200, items.get(id)?.content] : [404, ''];
    const upload = uploads.get(id);
    // An unknown ticket has no size, so the comparison refuses it too, and the next line can rely
    // on `upload`. A ticket for 10 bytes refuses 9 or 11.
    if (headers['x-ticket'] !== id || upload?.size !== content.length) return [403, 'Signature mismatch'];
    upload.content = content;
    return [200, ''];
  }

  function sharedDocs(method: string, { pathname, searchParams }: URL, sent: Sent, user: MemberId): Answer {
    // '/v1/org/shared-docs/abc' splits into '', 'v1', 'org', 'shared-docs' and 'abc', so index 4
    // is the id, or undefined for the bare list address.
    const id = pathname.split('/')[4];
    if (method === 'GET' && !id) {
      if (!state.enabled) return [200, { enabled: false, docs: [] }];
      const kinds = searchParams.get('kinds')?.split(',');
      const docs = [...items.values()].filter(({ kind }) => kinds?.includes(kind) ?? true);
      const org = { id: 'signworks', name: 'Signworks', memberCount: 2 };
      return [200, { enabled: true, org, docs: docs.map((item) => recordOf(item, user)) }];
    }
    if (method === 'POST') {
      if (!state.enabled) return [403, { error: 'Sharing is switched off.' }];
      const { replaceId, kind, title, folder, contentFormat } = sent;
      // Runs for the ticket and again for the final POST, so an item removed in between is
      // noticed. An item of the other member gets the same 404 as one that is gone.
      if (replaceId && (state.refusesReplacing || items.get(replaceId)?.owner !== user))
        return [404, { error: 'Nothing to replace.' }];
      if (id === 'uploads') {
        const ticket = { uploadId: randomUUID(), sharedId: replaceId ?? randomUUID() };
        uploads.set(ticket.uploadId, { sharedId: ticket.sharedId, size: sent.bytes });
        const url = `${state.url}/storage/${ticket.uploadId}`;
        return [200, { ...ticket, url, headers: { 'x-ticket': ticket.uploadId } }];
      }
      const upload = uploads.get(sent.uploadId);
      // An empty file still counts as uploaded, because a Buffer of length 0 is truthy; just a
      // ticket without any upload fails here.
      if (!upload?.content || upload.sharedId !== sent.sharedId)
        return [400, { error: 'Nothing was uploaded.' }];
      if (items.has(sent.sharedId) !== Boolean(replaceId)) return [409, { error: 'That is no replacement.' }];
      // The ticket is used up only after the checks have passed; a 409 above leaves it in place.
      uploads.delete(sent.uploadId);
      const item = state.put(user, { kind, title, folder, contentFormat }, upload.content, sent.sharedId);
      return [200, { doc: recordOf(item, user), replaced: Boolean(replaceId) }];
    }
    const item = items.get(id ?? '');
    if (!item) return [404, { error: 'This item is no longer shared.' }];
    if (method === 'GET')
      return [200, { doc: { ...recordOf(item, user), downloadUrl: `${state.url}/storage/${item.id}` } }];
    // Whatever is neither GET nor POST arrives here and is taken as a removal.
    if (item.owner !== user) return [403, { error: 'Only the member who shared it can remove it.' }];
    items.delete(item.id);
    return [200, {}];
  }

  function answer(request: IncomingMessage, content: Buffer): Answer {
    const url = new URL(request.url ?? '', state.url);
    // Storage comes before JSON.parse, because uploaded bytes need not be JSON. The 9 is the
    // length of '/storage/'.
    if (url.pathname.startsWith('/storage/')) return storage(request, url.pathname.slice(9), content);
    const sent = JSON.parse(String(content) || '{}') as Sent;
    if (url.pathname === '/auth/refresh') return [200, state.tokensOf(sent.refreshToken as MemberId)];
    if (!url.pathname.startsWith('/v1/org/shared-docs')) return [404, { error: 'Not offered here.' }];
    const user = sessions.get(request.headers.authorization?.replace('Bearer ', '') ?? '');
    return user ? sharedDocs(request.method ?? '', url, sent, user) : [401, { error: 'Sign in again.' }];
  }

  const server = createServer((request, response) => {
    void buffer(request).then((content) => {
      const [status, body] = answer(request, content);
      response.writeHead(status).end(Buffer.isBuffer(body) ? body : JSON.stringify(body));
    });
  });
  // Port 0 lets the system choose a free port, so the address can be filled in only once the
  // server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  state.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return state;
}

export type OrganizationStandIn = Awaited<ReturnType<typeof startOrganization>>;
