const ROLE_ORDER = ['typed', 'generated', 'exit', 'late'] as const;
/** The primary button included. */
const MAX_VISIBLE_ACTIONS = 3;

export interface CardActionCandidate {
  id: string;
  /**
   * `typed`: the screen knows it. `generated`: the room proposed it. `exit`: it closes the card. `late`: the room
   * proposed it while the owner may have been reaching for the exit, so it takes neither its place nor the lead.
   */
  role: (typeof ROLE_ORDER)[number];
  primary?: boolean;
  enabled?: boolean;
}

export interface CardActionBarOptions {
  /** Places that the caller fills with buttons of its own. */
  taken?: number;
  primaryTaken?: boolean;
}

/** Which action leads, which stand beside it, and which go into the menu: all by id. */
export function planCardActionBar(
  candidates: readonly CardActionCandidate[],
  { taken = 0, primaryTaken = false }: CardActionBarOptions = {},
): { primary: string | null; secondary: string[]; overflow: string[] } {
  const ordered = ROLE_ORDER.flatMap((role) => candidates.filter((action) => action.role === role));
  const preferred = ({ role, primary }: CardActionCandidate) => role === 'typed' && primary === true;
  const usable = ordered.filter(({ enabled }) => enabled !== false);
  const lead = primaryTaken
    ? undefined
    : (usable.find(preferred) ??
      usable.find(({ role }) => role === 'generated' || role === 'exit') ??
      ordered.find(preferred));
  const free = Math.max(0, MAX_VISIBLE_ACTIONS - taken - (lead ? 1 : 0));
  const rest = ordered.filter((action) => action !== lead).map(({ id }) => id);
  return { primary: lead?.id ?? null, secondary: rest.slice(0, free), overflow: rest.slice(free) };
}

/** A decision's choices: the first primary one leads, the ways out come last. */
export function planChoiceButtons<Action extends { tone?: string }>(actions: readonly Action[]) {
  const lead = actions.find(({ tone }) => tone === 'primary');
  const styleOf = (action: Action) =>
    action === lead ? 'success' : action.tone === 'ghost' ? 'ghost' : 'outline';
  return (['success', 'outline', 'ghost'] as const).flatMap((style) =>
    actions.filter((action) => styleOf(action) === style).map((action) => ({ action, style })),
  );
}
