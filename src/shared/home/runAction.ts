import { allPackRecordTypes, type PackRecordTypeDescriptor } from '../packs/records/recordTypes.ts';

/** What a playbook is there for, as the label of its button: the action of the first installed pack that fits its name. */
export function runActionForPlaybook(
  playbookName: string | null | undefined,
  installedPackIds: readonly string[],
  { agentName }: { agentName?: string | null } = {},
): NonNullable<PackRecordTypeDescriptor['runAction']> | null {
  const names = `${playbookName ?? ''} ${agentName ?? ''}`.toLowerCase();
  const fitting = allPackRecordTypes().find(
    ({ runAction, contributingPackIds }) =>
      runAction?.playbookNameIncludes.some((part) => names.includes(part.toLowerCase())) &&
      contributingPackIds.some((id) => installedPackIds.includes(id)),
  );
  return fitting?.runAction ?? null;
}
