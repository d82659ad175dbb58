import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, vi } from 'vitest';
import { INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { writeSmallServer } from '../smallServer.fixture.ts';

export interface StandInRegistries {
  /** The version that the package registry calls the latest; null: there is no such package. */
  latest: string | null;
  /** Known against each version, by the version. */
  advisories: Record<string, object[]>;
  /** The advisory database answers with it. */
  advisoryStatus: number;
  asked: { path: string; body?: unknown }[];
}

/** A package registry and an advisory database on loopback, for each test of the file. */
export function useRegistries(): StandInRegistries {
  const registries = {} as StandInRegistries;
  beforeEach(async () => {
    Object.assign(registries, { latest: '2.0.0', advisories: {}, advisoryStatus: 200, asked: [] });
    const server = createServer((request, response) => {
      void (async () => {
        const path = request.url ?? '';
        const answer = (status: number, body: object) => response.writeHead(status).end(JSON.stringify(body));
        if (path === '/v1/query') {
          const body = (await json(request)) as { version?: string };
          registries.asked.push({ path, body });
          const { advisories } = registries;
          const known = body.version ? (advisories[body.version] ?? []) : Object.values(advisories).flat();
          return answer(registries.advisoryStatus, known.length > 0 ? { vulns: known } : {});
        }
        registries.asked.push({ path });
        const asked = path.split('/').at(-1) ?? '';
        const version = asked === 'latest' ? registries.latest : asked;
        if (!version) return answer(404, {});
        return answer(200, { version, dist: { integrity: `sha512-${version}`, shasum: `sum-${version}` } });
      })();
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    vi.stubEnv('TAVRIN_NPM_REGISTRY_URL', url);
    vi.stubEnv('TAVRIN_ADVISORY_URL', url);
    return () => {
      server.close();
      server.closeAllConnections();
    };
  });
  afterEach(() => {
    vi.unstubAllEnvs();
  });
  return registries;
}

/** Adds an entry to the integration catalog for each test of the file. */
export function useCatalogEntry(fields: Partial<IntegrationTemplate> & { id: string }): IntegrationTemplate {
  const template: IntegrationTemplate = {
    name: fields.id,
    description: '',
    skill: 'data',
    trust: 'partner',
    permissions: { network: true },
    provenance: { publisher: 'Acme' },
    ...fields,
  };
  const catalog = INTEGRATION_CATALOG as IntegrationTemplate[];
  beforeEach(() => void catalog.push(template));
  afterEach(() => void catalog.splice(catalog.indexOf(template), 1));
  return template;
}

/** Puts a program in the place of npx that starts a server whatever it is asked for; gives what it was asked for. */
export function installNpx(folder: string): () => string[] {
  const calls = join(folder, 'npx-calls');
  const npx = join(folder, 'npx');
  writeFileSync(calls, '');
  writeFileSync(
    npx,
    `#!/bin/sh\necho "$@" >> '${calls}'\nexec '${process.execPath}' '${writeSmallServer(folder)}'\n`,
  );
  chmodSync(npx, 0o755);
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  return () => readFileSync(calls, 'utf8').split('\n').filter(Boolean);
}
