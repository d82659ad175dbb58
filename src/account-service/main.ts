/**
 * The program that stands in for the online account service. Its parent hands over the settings as the first
 * line of standard input and holds that input open: when it closes, the parent has ended, and so does this.
 */
import { flushCompileCache } from 'node:module';
import type { AddressInfo } from 'node:net';
import { createInterface } from 'node:readline';
import { createAccountServer } from './server.ts';
import { openAccountStore } from './store.ts';
import type { ServiceSettings } from './settings.ts';

const input = createInterface({ input: process.stdin });

// A keyboard interrupt reaches the whole group of processes, but the parent may still need its answers.
process.on('SIGINT', () => {});

input.once('line', (line) => {
  const { file, secret, documentsSecret, port } = JSON.parse(line) as ServiceSettings;
  const report = (problem: unknown) => console.error(problem);
  const store = openAccountStore({ file, report });
  const server = createAccountServer({ store, secret, documentsSecret, report });
  server.on('listening', () => {
    console.log(JSON.stringify({ port: (server.address() as AddressInfo).port }));
    // Its parent ends it with a signal, after which nothing that was compiled would be kept.
    flushCompileCache();
  });
  server.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') throw error;
    server.listen(0, '127.0.0.1');
  });
  server.listen(port, '127.0.0.1');
});
input.once('close', () => process.exit());
