/*
 * Builds the rows of a room's crew, either one for each agent or, in a pack room, one for each
 * persona with the agents behind it. Agents that no persona covers follow as rows of their own, so
 * none of the crew drops out.
 */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';

export type Machinery = NonNullable<inferRouterOutputs<AppRouter>['programs']['machinery']>;
type Member = Machinery['crew'][number];

export interface CrewRow extends Omit<Member, 'agentId' | 'agentName'> {
  key: string;
  /** Never empty. */
  agents: Pick<Member, 'agentId' | 'agentName'>[];
}

/**
 * Sets the keys of personas apart from those of single agents, which are bare agent ids.
 */
export const PERSONA_KEY = 'persona-';

const rowOf = ({ agentId, agentName, ...member }: Member): CrewRow => ({
  ...member,
  key: agentId,
  agents: [{ agentId, agentName }],
});

/** A ready-made room is known by its faces, behind each of which several agents may stand. */
export function crewRows(
  { crew, personas }: Pick<Machinery, 'crew' | 'personas'>,
  isPackRoom: boolean,
): CrewRow[] {
  if (!isPackRoom) return crew.map(rowOf);
  const byId = new Map(crew.map((member) => [member.agentId, member]));
  const faces = personas.flatMap(({ name, role, iconKey, colorKey, agentIds, workflows }): CrewRow[] => {
    // Repeated ids count once, and an id outside the crew yields an empty list that `flatMap`
    // swallows.
    const members = [...new Set(agentIds)].flatMap((id) => byId.get(id) ?? []);
    // A persona with no agent in the crew gets no row, which keeps `agents` filled.
    if (members.length === 0) return [];
    // The last completion is the greatest date as text, so the dates must share one sortable
    // format; it is null if no workflow has completed. Responsibilities shared by several agents
    // are listed once.
    return [
      {
        key: PERSONA_KEY + name,
        name,
        role,
        iconKey,
        colorKey,
        agents: members.map(({ agentId, agentName }) => ({ agentId, agentName })),
        workflowIds: workflows.map(({ playbookId }) => playbookId),
        lastCompletedAt:
          workflows
            .flatMap(({ lastCompleted }) => lastCompleted?.at ?? [])
            .toSorted()
            .at(-1) ?? null,
        responsibilities: [...new Set(members.flatMap(({ responsibilities }) => responsibilities))],
        removable: false,
      },
    ];
  });
  // Built from the rows made, not from the personas' own ids.
  const covered = new Set(faces.flatMap(({ agents }) => agents.map(({ agentId }) => agentId)));
  return [...faces, ...crew.filter(({ agentId }) => !covered.has(agentId)).map(rowOf)];
}
