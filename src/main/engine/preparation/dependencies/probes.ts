/*
 * Answers the resolvers' questions about the present state of tools, connections, credentials and
 * run inputs, so that they need not touch the bridge, the survey or the credential store
 * themselves. Each answer but that for inputs carries its freshness, which the resolvers copy into
 * their findings. Nothing is remembered between calls: a repeated question is looked up again.
 */
import { mcpBridge } from '#main/connections/index.ts';
import { verifyCredential } from '#main/tools/index.ts';
import type { ConnectionHealth, ToolSurvey } from '../toolSurvey.ts';
import type { CredentialDependency } from './manifest.ts';
import { builtInDefinition } from './manifestContext.ts';

/** Asked of what runs now, remembered by the bridge to the connections, or read from the store. */
export type EvidenceFreshness = 'live' | 'cached' | 'persisted';

/**
 * A connection still being set up has no outcome yet, so it is reported as unknown.
 */
export type ProbedHealth = Exclude<ConnectionHealth, 'connecting'> | 'unknown';

interface Evidence {
  freshness: EvidenceFreshness;
}

export interface DependencyProbes {
  toolAvailability(toolName: string): Evidence & {
    available: boolean;
    contractHash?: string | undefined;
    /** Hashes of different sources can't be compared. */
    hashSource?: 'tool_definition' | 'mcp_bridge';
  };
  connectionEvidence(connectionId: string): Evidence & { health: ProbedHealth };
  credentialEvidence(dependency: CredentialDependency): Evidence & {
    present: boolean;
    decryptable?: boolean;
    /** False when nobody can tell. */
    checkable?: boolean;
  };
  inputSupplied(name: string): boolean;
}

export function buildDependencyProbes(
  { workspaceId, runInputs }: { workspaceId: string; runInputs: Readonly<Record<string, unknown>> },
  survey: ToolSurvey,
): DependencyProbes {
  return {
    toolAvailability(toolName) {
      if (survey.builtInTool(toolName)) {
        // Hashed through the same definition that the manifest context hands out, which makes it
        // comparable with a pin taken from there.
        const contractHash = builtInDefinition(toolName, survey)?.contractHash;
        return { available: true, contractHash, hashSource: 'tool_definition', freshness: 'live' };
      }
      // Custom tools come without a hash, so no drift can be found for them.
      if (survey.isCustomTool(toolName)) return { available: true, freshness: 'live' };
      // The first owner stands for all, even when several connections offer the name.
      const [owner] = survey.resolveToolOwners(toolName);
      if (!owner) return { available: false, freshness: 'cached' };
      const contractHash = mcpBridge.getToolContractHash(owner.qualifiedName);
      return { available: true, contractHash, hashSource: 'mcp_bridge', freshness: 'cached' };
    },
    connectionEvidence(connectionId) {
      // A connection that the survey does not know is treated like one still connecting, and so
      // ends as unknown.
      const status = survey.healthOf(connectionId) ?? 'connecting';
      const health = status === 'connecting' ? 'unknown' : status;
      return { health, freshness: health === 'healthy' ? 'live' : 'persisted' };
    },
    credentialEvidence({ ref, kind, requiredFields }) {
      const freshness = 'persisted';
      if (kind !== 'source_credential' && kind !== 'named_secret') {
        // For other kinds, present is only a filler; callers must look at checkable first.
        return { present: false, checkable: false, freshness };
      }
      const name = ref.replace(/^named:/, '');
      // Each field is verified separately and only the distinct levels are kept. One missing field
      // makes the whole credential absent; one that is merely present, among verified ones, makes
      // it undecryptable.
      const levels = new Set(
        requiredFields.map((field) => verifyCredential(workspaceId, { name, field }).level),
      );
      if (levels.has('missing')) return { present: false, freshness };
      return { present: true, decryptable: !levels.has('present'), freshness };
    },
    inputSupplied(name) {
      // Only the run's own keys count, so an input named "toString" is not found on the prototype.
      const value = Object.hasOwn(runInputs, name) ? runInputs[name] : undefined;
      // Zero and false are real values and count as supplied.
      return value !== undefined && value !== null && value !== '';
    },
  };
}
