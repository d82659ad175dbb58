import dns from 'node:dns/promises';
import { once } from 'node:events';
import { Agent, createServer, type AgentOptions, type RequestListener } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import { connect, isIP, type AddressInfo, type LookupFunction, type TcpNetConnectOpts } from 'node:net';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';

export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

const PUBLIC = '93.184.216.34';
/** Every other name under `.example` is public. */
const NAMES: Record<string, string[]> = {
  'router.example': ['192.168.1.1'],
  'mixed.example': [PUBLIC, '::1'],
};
/** Resolves to a public address, but the connection ends up inside. */
const REROUTED = 'rerouted.example';

/**
 * Stands in for name servers and for port 80 of every address, private ones too: whatever is dialled answers
 * from one server on loopback. `/to/<address>` redirects, a path in `routes` does as told, any other is an image.
 */
export function useImageHosts() {
  const hosts = {
    /** Hosts to which a connection was made. */
    dialled: [] as string[],
    /** Host and path of each request that arrived. */
    requests: [] as string[],
    routes: {} as Record<string, RequestListener>,
    /** The server's real address, which a browser could reach. */
    origin: '',
  };
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    hosts.requests.push(`${request.headers.host}${path}`);
    const route = hosts.routes[path];
    if (route) route(request, response);
    else if (path.startsWith('/to/')) response.writeHead(302, { Location: path.slice(4) }).end();
    else response.writeHead(200, { 'Content-Type': 'text/html' }).end(PNG);
  });

  function dial({ host = '', lookup }: TcpNetConnectOpts) {
    let peer = host;
    const isName = !isIP(host);
    if (!isName) hosts.dialled.push(host);
    const toLoopback: LookupFunction = (name, _options, done) =>
      (lookup ?? ((_name, _all, answer) => answer(null, NAMES[name]?.[0] ?? PUBLIC)))(
        name,
        {},
        (error, address) => {
          if (error) return done(error, '');
          hosts.dialled.push(name);
          peer = name === REROUTED ? '10.0.0.7' : (address as string);
          done(null, '127.0.0.1', 4);
        },
      );
    const socket = connect({
      host: isName ? host : '127.0.0.1',
      port: (server.address() as AddressInfo).port,
      lookup: toLoopback,
      autoSelectFamily: false,
    });
    return Object.defineProperty(socket, 'remoteAddress', { get: () => peer });
  }

  let restore: () => void;
  beforeAll(async () => {
    await once(server.listen(0, '127.0.0.1'), 'listening');
    hosts.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { lookup } = dns;
    const names = vi
      .spyOn(dns, 'lookup')
      .mockImplementation((async (name: string, options: object) =>
        name.endsWith('.example')
          ? (NAMES[name] ?? [PUBLIC]).map((address) => ({ address }))
          : lookup(name, options)) as typeof lookup);
    syncBuiltinESMExports();
    const { createConnection } = Agent.prototype;
    const sockets = vi.spyOn(Agent.prototype, 'createConnection').mockImplementation(function (
      this: Agent & { options: AgentOptions },
      given,
      done,
    ) {
      if (this.options.proxyEnv) return createConnection.call(this, given, done);
      const options = given as TcpNetConnectOpts;
      const isOtherStandIn =
        ['127.0.0.1', 'localhost'].includes(options.host ?? '') && Number(options.port) !== 80;
      return isOtherStandIn ? connect(options) : dial(options);
    });
    restore = () => [names, sockets].forEach((spy) => spy.mockRestore());
  });
  beforeEach(() => void Object.assign(hosts, { dialled: [], requests: [], routes: {} }));
  afterAll(() => {
    restore();
    syncBuiltinESMExports();
    server.closeAllConnections();
    server.close();
  });
  return hosts;
}
