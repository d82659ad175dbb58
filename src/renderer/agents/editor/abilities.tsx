/*
 * Edits what an agent may do, in two sections that save differently. ToolChoices changes the tools
 * and permissions in the form, which wait for the form's own save, while SkillGroups sends each
 * switch to the server at once. In both, choosing nothing means no limit, so removing the last
 * choice widens what the agent may do.
 */
import { Fragment } from 'react';
import { useCatalog } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { BUILT_IN_PERMISSIONS } from '#shared/agentVocabulary.ts';
import { BUILT_IN_TOOL_CATALOG } from '#shared/builtInToolCatalog.ts';
import { countOf } from '#shared/countOf.ts';
import { SKILL_LABELS } from '#shared/packs/skillLabels.ts';
import { readableName } from '#shared/readableName.ts';
import { skillsOn, switchSkill, toggled, type Agent, type FormProps } from './agentForm.ts';

/**
 * The id is what the form stores; the label and description are only shown.
 */
interface Choice {
  id: string;
  label: string;
  description?: string;
}

/**
 * Contextual tools are not offered. If the form holds one all the same, it turns up among `others`
 * below and can be unticked.
 */
const BUILT_IN = BUILT_IN_TOOL_CATALOG.filter(({ contextual }) => !contextual).map(({ id, displayName }) => ({
  id,
  label: displayName,
}));

export function ToolChoices({ form, change }: FormProps) {
  const { data } = api.customTools.list.useQuery({ workspaceId: useActiveProjectId() });
  const { data: connected } = api.connections.listAgentTools.useQuery();
  const services = (connected ?? []).map(({ id, connection, tools }) => ({
    id,
    connection,
    choices: tools.map((tool) => ({ id: tool, label: readableName(tool) })),
  }));
  // The prefix is part of the stored id: a custom tool with id 7 is held as 'custom_7'. It also
  // tells a deleted custom tool from other tools that are no longer offered.
  const custom =
    data?.map(({ id, name, description }) => ({ id: `custom_${id}`, label: name, description })) ?? [];
  // Everything on offer, to find the form's leftover tools. Those are worked out only when both
  // queries have data; otherwise each custom or connected tool would pass for a leftover while
  // loading.
  const known = [...BUILT_IN, ...custom, ...services.flatMap(({ choices }) => choices)];
  // A tool that is not on offer any more still limits the agent, so it must be possible to untick it.
  const others = form.tools
    .filter((tool) => data && connected && !known.some(({ id }) => id === tool))
    .map((id) => ({ id, label: id.startsWith('custom_') ? 'Deleted tool' : readableName(id) }));

  // Several groups share the one `tools` field. Each tick starts from the whole field and not from
  // the group's own choices, so ticking 'custom_7' beside a ticked built-in tool keeps both.
  const checklist = (
    title: string,
    hint: string,
    field: 'tools' | 'permissions',
    choices: readonly Choice[],
  ) => (
    <div role="group" aria-label={title} className="px-4 py-3">
      <h3 className="text-body font-semibold">{title}</h3>
      <p className="text-ui text-ink-2">{hint}</p>
      <div className="mt-2 grid grid-cols-3 gap-x-4 gap-y-2">
        {choices.map(({ id, label, description }) => (
          <Checkbox
            key={id}
            label={
              <>
                {label}
                {description && <span className="line-clamp-2 text-small text-ink-2">{description}</span>}
              </>
            }
            checked={form[field].includes(id)}
            onCheckedChange={(on) => change({ [field]: toggled(form[field], id, on) })}
          />
        ))}
      </div>
    </div>
  );
  return (
    <PageGroup title="What it may do">
      <Sheet className="divide-y divide-line">
        {checklist(
          'Permissions',
          form.permissions.length > 0
            ? 'It may do only what is ticked.'
            : 'Nothing is ticked, so it may do all of these.',
          'permissions',
          BUILT_IN_PERMISSIONS,
        )}
        {checklist(
          'Tools',
          form.tools.length > 0
            ? 'It may use only the ticked tools. It can always plan, search the workspace and ask you.'
            : 'Nothing is ticked, so it may use every tool.',
          'tools',
          [...BUILT_IN, ...others],
        )}
        {services.map(({ id, connection, choices }) => (
          <Fragment key={id}>
            {checklist(
              `Tools of ${connection}`,
              'Ticking one limits the agent to the ticked tools, here and above.',
              'tools',
              choices,
            )}
          </Fragment>
        ))}
        {custom.length > 0 &&
          checklist(
            'Custom tools',
            'Ticking one limits the agent to the ticked tools, here and above.',
            'tools',
            custom,
          )}
      </Sheet>
    </PageGroup>
  );
}

/** Which connections the agent may use. A switch is stored at once, and falls back when that fails. */
export function SkillGroups({ agent }: { agent: Agent | undefined }) {
  const { agents } = api.useUtils();
  const { data: catalog = [] } = useCatalog();
  const store = api.agents.setEnabledSkills.useMutation({
    // One after the other, so that the last switch wins.
    scope: { id: 'agent-skills' },
    onError: toastError,
    // Returning the promise keeps the mutation pending until the agents are fetched again. Without
    // that the switch would jump back to the old stored value for a moment. It runs after a
    // failure too.
    onSettled: () => agents.invalidate(),
  });
  // Null stands for no limit. switchSkill gives null again once every group is on, so that a group
  // added later is included.
  const stored = agent?.enabledSkills ?? null;
  // While a change is on its way, the switches show what was sent. When it fails, the mutation is
  // no longer pending and the stored value shows again.
  const asked = store.isPending ? store.variables.enabledSkills : stored;
  // skillsOn reads an empty list as every group. Switching off the last group sends such a list,
  // so the stored one is drawn meanwhile; otherwise all the switches would flash on.
  const skills = asked?.length === 0 ? stored : asked;
  return (
    <PageGroup title="Connections">
      <p className="-mt-2 mb-2 text-ui text-ink-2">
        {agent
          ? 'The groups of connections that it may use. These save as they change.'
          : 'You can limit these once the agent is created.'}
      </p>
      <Sheet>
        {Object.entries(SKILL_LABELS).map(([key, { label, description }]) => {
          // Zero while the catalogue loads, and the description then leaves the count out.
          const servers = catalog.filter(({ skill }) => skill === key).length;
          return (
            <SettingRow
              key={key}
              id={`skill-${key}`}
              label={label}
              description={servers > 0 ? `${description} · ${countOf(servers, 'server')}` : description}
            >
              <Switch
                id={`skill-${key}`}
                label=""
                labelHidden
                disabled={!agent}
                checked={skillsOn(skills).includes(key)}
                onCheckedChange={(on) =>
                  agent && store.mutate({ id: agent.id, enabledSkills: switchSkill(skills, key, on) })
                }
              />
            </SettingRow>
          );
        })}
      </Sheet>
    </PageGroup>
  );
}
