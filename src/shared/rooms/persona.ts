/** A face of a room: under this name, icon and colour its work is shown. */
export interface Persona {
  name: string;
  /** The window draws "telescope", "scale", "pen-line", "mail", "users" and "user". */
  iconKey: string;
  /** The window draws "teal", "amber", "indigo", "sky", "slate" and "brand". */
  colorKey: string;
  role: string;
  attribution: {
    /**
     * Work whose agent or step label matches, in any letter case, is this face's. A regular expression as text,
     * because a definition reaches the window as JSON.
     */
    labelPattern?: string;
    /** The names of the agents that play the face. */
    agentTemplateNames?: string[];
  };
}

/** A face as the definition of a custom program holds it. */
export interface StoredPersona extends Omit<Persona, 'attribution'> {
  labelPattern?: string | undefined;
  agentTemplateNames?: string[] | undefined;
  agentId?: string | undefined;
  /** The tools that an agent got when it was made for the room. */
  toolsAtCreation?: string[] | undefined;
}

interface Faces {
  personas: readonly Persona[];
}

const NEUTRAL_FACE: Persona = {
  name: 'Assistant',
  iconKey: 'user',
  colorKey: 'slate',
  role: '',
  attribution: {},
};

function compileLabelPattern(source: string | undefined): RegExp | undefined {
  try {
    return source ? new RegExp(source, 'i') : undefined;
  } catch {
    return undefined;
  }
}

export function compilePersona(stored: StoredPersona): Persona {
  const { name, iconKey, colorKey, role, agentTemplateNames } = stored;
  const labelPattern = compileLabelPattern(stored.labelPattern) && stored.labelPattern;
  const attribution = {
    ...(labelPattern && { labelPattern }),
    ...(agentTemplateNames?.length ? { agentTemplateNames } : {}),
  };
  return { name, iconKey, colorKey, role, attribution };
}

export const personaMatching = (label: string, { personas }: Faces): Persona | undefined =>
  personas.find(({ attribution }) => compileLabelPattern(attribution.labelPattern)?.test(label));

/** The face that speaks for an agent's or a step's label. There always is one. */
export const resolvePersona = (label: string, { personas }: Faces): Persona =>
  personaMatching(label, { personas }) ??
  personas.find(({ attribution }) => !attribution.labelPattern) ??
  personas[0] ??
  NEUTRAL_FACE;

/** The face that an agent plays. `bound` ties faces, by name, to agents. */
export const personaForAgent = (
  agent: { id: string; name: string },
  { personas }: Faces,
  bound: readonly { name: string; agentId?: string | null | undefined }[] = [],
): Persona | undefined =>
  personas.find(({ attribution }) => attribution.agentTemplateNames?.includes(agent.name)) ??
  personas.find(({ name }) => bound.some((pair) => pair.name === name && pair.agentId === agent.id)) ??
  personas.find(({ name }) => name === agent.name);

/** The names of the agents that play a program's faces, each once. */
export const crewAgentNamesFor = ({ personas }: Faces): string[] => [
  ...new Set(personas.flatMap(({ attribution }) => attribution.agentTemplateNames ?? [])),
];
