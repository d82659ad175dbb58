import { timestamp } from '#main/db/index.ts';
import { REPORT_LIFETIME_MS } from '../../constants.ts';
import type { ExecutionMode } from '../request.ts';
import type { DependencyReport } from './dependencyReport.ts';
import type { DependencyManifest } from './manifest.ts';
import type { DependencyProbes } from './probes.ts';
import { resolveConnection } from './resolveConnection.ts';
import { resolveCredential } from './resolveCredential.ts';
import { resolveInput } from './resolveInput.ts';
import { resolveTool } from './resolveTool.ts';

export interface ResolveOptions {
  mode: ExecutionMode;
  manifestHash: string;
  now?: Date;
  ttlSeconds?: number;
}

/** Looks at everything that the manifest names. */
export function resolveDependencies(
  manifest: DependencyManifest,
  probes: DependencyProbes,
  { mode, manifestHash, now = new Date(), ttlSeconds = REPORT_LIFETIME_MS / 1000 }: ResolveOptions,
): DependencyReport {
  const resolutions = [
    ...manifest.tools.flatMap((tool) => resolveTool(tool, probes, mode)),
    ...manifest.connections.map((connection) => resolveConnection(connection, probes, mode)),
    ...manifest.credentials.map((credential) => resolveCredential(credential, probes, mode)),
    ...manifest.inputs.flatMap((input) => resolveInput(input, probes, mode)),
  ];
  const severities = new Set(resolutions.map(({ severity }) => severity));
  return {
    status: severities.has('blocking') ? 'blocked' : severities.has('degrading') ? 'degraded' : 'ready',
    mode,
    checkedAt: timestamp(now),
    expiresAt: timestamp(now.getTime() + ttlSeconds * 1000),
    manifestHash,
    resolutions,
  };
}
