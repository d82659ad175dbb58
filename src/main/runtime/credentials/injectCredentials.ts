import {
  credentialHome,
  getApprovedHosts,
  getNamedCredential,
  isSettingName,
  looksSensitive,
  replaceCredentialTokens,
  type CredentialRef,
} from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { CREDENTIAL_EGRESS_BINDING_ENABLED } from './egressApprovals.ts';
import { extractHosts } from './hosts.ts';

const log = createLogger('credential-egress');

export interface InjectionOptions {
  /** For the log. */
  toolName: string;
  /** Where the call goes, when its arguments don't say so. */
  destinationHosts?: readonly string[];
  /** In place of asking whether the host is among the approved ones. */
  hostApproved?: (host: string, approvedHosts: readonly string[]) => boolean;
  /** Told "<name>.<field>" and the value of every secret that was put in, so that the turn can mask it. */
  registerSecret?: (label: string, value: string) => void;
}

export interface InjectionResult<Args> {
  args: Args;
  substituted: number;
  /** "<name>/<field>" without a value in the vault. */
  unresolved: string[];
  blocked: (CredentialRef & { host: string })[];
}

/** Puts the values of credentials in the place of their references, for approved destinations only. */
export function injectCredentials<Args>(
  workspaceId: string,
  args: Args,
  { toolName, destinationHosts, hostApproved, registerSecret }: InjectionOptions,
): InjectionResult<Args> {
  const destinations = destinationHosts ?? (CREDENTIAL_EGRESS_BINDING_ENABLED ? extractHosts(args) : []);
  const isApproved =
    hostApproved ?? ((host: string, approvedHosts: readonly string[]) => approvedHosts.includes(host));
  const unapproved = new Map<string, string[]>();
  const unresolved: string[] = [];
  const blocked: InjectionResult<Args>['blocked'] = [];
  const plainFields = new Set<string>();
  let substituted = 0;

  function unapprovedFor(home: string, name: string): string[] {
    let hosts = unapproved.get(name);
    if (!hosts) {
      const approvedHosts = destinations.length > 0 ? getApprovedHosts(home, name) : [];
      hosts = destinations.filter((host) => !isApproved(host, approvedHosts));
      unapproved.set(name, hosts);
    }
    return hosts;
  }

  function valueOf(ref: CredentialRef, heldBy: string): string | null {
    const { name, field } = ref;
    const home = credentialHome(workspaceId, name) ?? workspaceId;
    const value = getNamedCredential(home, name, field);
    if (value === null) {
      unresolved.push(`${name}/${field}`);
      return null;
    }
    const hosts = unapprovedFor(home, name);
    if (hosts.length > 0) {
      blocked.push(...hosts.map((host) => ({ name, field, host })));
      return null;
    }
    substituted++;
    // A user name is often the owner's own address, which answers may say.
    if (!isSettingName(field)) registerSecret?.(`${name}.${field}`, value);
    if (!looksSensitive(heldBy)) plainFields.add(heldBy);
    return value;
  }

  function fill(part: unknown, heldBy: string): unknown {
    if (typeof part === 'string') return replaceCredentialTokens(part, (ref) => valueOf(ref, heldBy));
    if (Array.isArray(part)) return part.map((item) => fill(item, heldBy));
    if (!isRecord(part)) return part;
    return Object.fromEntries(Object.entries(part).map(([name, field]) => [name, fill(field, name)]));
  }

  const filled = fill(args, '') as Args;
  if (plainFields.size > 0) {
    log.info({ toolName, fields: [...plainFields] }, 'A credential went into fields that do not look secret');
  }
  if (unresolved.length > 0) log.warn({ toolName, unresolved }, 'Credential references without a value');
  if (blocked.length > 0) {
    log.warn(
      {
        toolName,
        hosts: [...new Set(blocked.map(({ host }) => host))],
        credentials: [...new Set(blocked.map(({ name }) => name))],
      },
      'credential egress blocked — destination not approved for this credential',
    );
  }
  return { args: filled, substituted, unresolved, blocked };
}
