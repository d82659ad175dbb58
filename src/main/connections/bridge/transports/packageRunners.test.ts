import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApi } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { writeSmallServer } from '../../smallServer.fixture.ts';
import { localServer, useTestBridge } from '../bridge.fixture.ts';
import { addConnection } from '../connectionRows.fixture.ts';
import { installedProgram } from './installedProgram.ts';

const t = useTestBridge();

/** A registry that knows one package, "small-server". */
async function startRegistry() {
  const folder = join(t.folder, 'package');
  mkdirSync(folder);
  writeSmallServer(folder);
  const program = join(folder, 'small-server.mjs');
  writeFileSync(program, `#!/usr/bin/env node\n${readFileSync(program, 'utf8')}`);
  const manifest = { name: 'small-server', version: '1.0.0', bin: 'small-server.mjs' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest));
  execFileSync('tar', ['-czf', 'package.tgz', 'package'], { cwd: t.folder });
  const archive = readFileSync(join(t.folder, 'package.tgz'));
  const api = await startApi(({ path }) => {
    if (path === '/package.tgz') return { body: archive };
    if (path !== '/small-server') return undefined;
    const dist = { tarball: `${api.url}/package.tgz` };
    return {
      body: {
        name: manifest.name,
        'dist-tags': { latest: '1.0.0' },
        versions: { '1.0.0': { ...manifest, dist } },
      },
    };
  });
  onTestFinished(() => api.stop());
  return api;
}

const throughNpx = (registry: string, name: string) => ({
  ...localServer(['-y', name], {
    npm_config_registry: registry,
    npm_config_cache: join(t.folder, 'cache'),
  }),
  command: 'npx',
});

test('what was downloaded once starts without a network, and what never was says why it does not', async () => {
  const registry = await startRegistry();
  const config = throughNpx(registry.url, 'small-server');
  addConnection('s', config);
  await t.bridge.connect('s', config);
  await t.bridge.disconnect('s');
  // Of a fixed version the program itself is started.
  const { command, args, env } = throughNpx(registry.url, 'small-server@1.0.0');
  const fixed = { command, args: [...args, 'x'], env };
  expect(await installedProgram(fixed)).toEqual(fixed);
  const server = { ...config, args: fixed.args };
  addConnection('f', server);
  await t.bridge.connect('f', server);
  await t.bridge.disconnect('f');
  expect(await installedProgram(fixed)).toMatchObject({
    command: expect.stringMatching(/small-server/),
    args: ['x'],
  });
  registry.stop();
  expect(await t.bridge.connect('f', server)).toHaveLength(1);

  expect(await t.bridge.connect('s', config)).toHaveLength(1);
  const other = throughNpx(registry.url, 'never-seen');
  addConnection('o', other);
  await expect(t.bridge.connect('o', other)).rejects.toThrow(/ready.*: npm error .*request to .* failed/);
});
