/*
 * Starts a local HTTP server for a test file and points the catalog's environment variables at it.
 * The returned object is shared with the server, which reads `answer` anew on each request and
 * adds to `paths`. Call it at the top level, where its hooks can register.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';

export const REVISION = 'a'.repeat(40);

/** A host of raw files on loopback, in place of the public one. Each test says how it answers. */
export function useSkillsHost(): { answer: RequestListener; paths: string[] } {
  const host: { answer: RequestListener; paths: string[] } = { answer: () => {}, paths: [] };
  const server = createServer((request, response) => {
    host.paths.push(request.url ?? '');
    host.answer(request, response);
  });
  beforeAll(async () => {
    await once(server.listen(0, '127.0.0.1'), 'listening');
    vi.stubEnv('TAVRIN_SKILLS_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    vi.stubEnv('TAVRIN_SKILLS_REVISION', REVISION);
  });
  beforeEach(() => void (host.paths.length = 0));
  afterAll(() => {
    vi.unstubAllEnvs();
    // Cuts connections left open by answers that never end.
    server.closeAllConnections();
    server.close();
  });
  return host;
}
