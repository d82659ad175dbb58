/*
 * Checks that browseRegistry leaves out npm identifiers that are not plain package names.
 */
import { expect, test, vi } from 'vitest';
import { useProvider } from '../authorization/provider.fixture.ts';
import { browseRegistry } from './browseRegistry.ts';

const registry = useProvider();

test('only what npm reads as the name of a package is offered as one', async () => {
  const names = ['mcp-notes', '@acme/mcp.server'];
  // npm would take these for an option, a path, a repository, an address or an archive, if for
  // anything.
  const others = [
    '--call=rm',
    'two words',
    '../local',
    'user/repo',
    'https://x.example/a',
    'a@github:b/c',
    'a.tgz',
  ];
  // The unwanted ones come first, so the two names must be picked out from behind them.
  const packages = [...others, ...names].map((identifier) => ({ registryType: 'npm', identifier }));
  registry.answer = () => ({ body: { servers: [{ server: { name: 'acme/notes', packages } }] } });
  vi.stubEnv('TAVRIN_MCP_REGISTRY_URL', registry.url);
  const { servers } = await browseRegistry('');
  expect(servers[0]?.packages.map(({ name }) => name)).toEqual(names);
});
