import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished, vi } from 'vitest';

interface ProxyOptions {
  /** A host that is reached without it. */
  direct?: string;
  /** Without a word, where it opens no way. */
  hangsUp?: boolean;
}

/**
 * Lets this process and those that it starts go by a company's proxy, which answers plain requests with `answer`, and
 * opens no way to a secure site. Gives what it is asked for.
 */
export async function startCompanyProxy(
  answer: string | Buffer,
  { direct = '', hangsUp = false }: ProxyOptions = {},
): Promise<string[]> {
  const asked: string[] = [];
  const proxy = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.end(answer);
  }).on('connect', ({ url = '' }, socket) => {
    asked.push(url);
    if (hangsUp) socket.destroy();
    else socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const env = { NODE_USE_ENV_PROXY: '1', http_proxy: address, https_proxy: address, no_proxy: direct };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    proxy.close();
  });
  return asked;
}
