import type { CredentialRef } from './credentialTokens.ts';

const CALL = /use_credential\(([^)]*)\)/g;
const QUOTED_PAIR = /([A-Za-z_]\w*)["']?\s*[:=]\s*(?:"([^"]*)"|'([^']*)')/g;

/** The credentials that a text asks for by writing out calls of the `use_credential` tool. */
export function extractCredentialRefs(text: string | null | undefined): CredentialRef[] {
  if (!text) return [];
  return Array.from(text.matchAll(CALL), ([, given = '']) => {
    const values = new Map(
      Array.from(given.matchAll(QUOTED_PAIR), ([, key, double, single]) => [key, double ?? single]),
    );
    return { name: values.get('name'), field: values.get('field') };
  }).filter(isComplete);
}

export interface CredentialUsingPlaybook {
  instructions?: string | null;
  steps?: readonly { instructions?: string | null }[] | null;
  requiredCredentials?: readonly Partial<CredentialRef>[] | null;
}

/** Every credential field that a playbook refers to, each once, in the order of first mention. */
export function collectPlaybookCredentialRefs(playbook: CredentialUsingPlaybook): CredentialRef[] {
  const refs = [
    ...extractCredentialRefs(playbook.instructions),
    ...(playbook.steps ?? []).flatMap((step) => extractCredentialRefs(step.instructions)),
    ...(playbook.requiredCredentials ?? []).filter(isComplete),
  ];
  const unique = new Map(refs.map(({ name, field }) => [JSON.stringify([name, field]), { name, field }]));
  return [...unique.values()];
}

function isComplete(ref: Partial<CredentialRef>): ref is CredentialRef {
  return Boolean(ref.name && ref.field);
}

export interface CredentialUsage {
  name: string;
  playbooks: { id: string; name: string }[];
}

/** Which playbooks use a credential, in the order in which the names are first mentioned. */
export function credentialUsage(
  playbooks: Iterable<CredentialUsingPlaybook & { id: string; name: string }>,
): CredentialUsage[] {
  const users = new Map<string, Map<string, string>>();
  for (const playbook of playbooks) {
    for (const { name } of collectPlaybookCredentialRefs(playbook)) {
      const usersOfName = users.get(name) ?? new Map<string, string>();
      users.set(name, usersOfName.set(playbook.id, playbook.name));
    }
  }
  return Array.from(users, ([name, usersOfName]) => ({
    name,
    playbooks: Array.from(usersOfName, ([id, playbookName]) => ({ id, name: playbookName })).toSorted(
      (a, b) => a.name.localeCompare(b.name),
    ),
  }));
}
