/*
 * Holds the state of the onboarding flow and moves it from step to step through a pure reducer.
 * The v2 flow goes through role, goals and priorities, the other begins with the mission; both
 * lead to setup, where sources can be connected before the research. A successful proposal goes to
 * review, in v2 by way of the profile, and a successful commit ends in the first run. Answers stay
 * in the state while the step changes, so going back does not lose them.
 */
import {
  priorityLabel,
  suggestedFor,
  type ApprovedProposal,
  type ConciergeProposal,
  type ConnectedSources,
} from '#shared/onboarding/index.ts';
import { isCustomPriority } from '#shared/priorities.ts';

export type FlowStep =
  | 'role'
  | 'goals'
  | 'priorities'
  | 'setup'
  | 'connect'
  | 'vaultReveal'
  | 'researching'
  | 'profile'
  | 'review'
  | 'committing'
  | 'firstRun'
  | 'mission';

export interface Vault {
  vaultId: string;
  noteCount: number;
}

/**
 * The optional fields are filled in along the way: proposal after the research, approved on
 * submitting the review, and the created ids after the commit. A null id means that the commit
 * reported none, while undefined means it has not succeeded yet.
 */
export interface FlowState {
  step: FlowStep;
  /** False in the flow that begins with the mission. */
  v2: boolean;
  role?: string;
  goals: string[];
  priorities: string[];
  missionIntent: string;
  contextInput: string;
  connectedSources: ConnectedSources;
  about: string;
  vault?: Vault;
  proposeError: string | null;
  proposal?: ConciergeProposal;
  approved?: ApprovedProposal;
  createdAgentId?: string | null;
  createdPlaybookId?: string | null;
  installedPackId?: string | null;
  installedPackName?: string | null;
}

type Made = Record<'agentId' | 'playbookId' | 'installedPackId' | 'installedPackName', string | null>;

export type FlowAction =
  | { type: 'role_continue' | 'goals_back' | 'goals_continue' | 'priorities_back' | 'priorities_continue' }
  | { type: 'setup_to_connect' | 'setup_back' | 'setup_continue' | 'connect_back' | 'vault_reveal_back' }
  | { type: 'propose_started' | 'profile_confirmed' | 'review_back' | 'commit_failed' }
  | { type: 'role_selected'; role: string }
  | { type: 'goals_toggled'; id: string }
  | { type: 'priorities_changed'; priorities: string[] }
  | { type: 'connect_committed'; connectedSources: ConnectedSources; about: string }
  | { type: 'vault_review'; connectedSources: ConnectedSources; about: string; vault: Vault }
  | { type: 'mission_submitted'; contextInput: string; missionIntent: string }
  | { type: 'propose_succeeded'; proposal: ConciergeProposal }
  | { type: 'propose_failed'; error: string }
  | { type: 'review_submitted'; approved: ApprovedProposal }
  | ({ type: 'commit_succeeded' } & Made);

/**
 * v2 decides the first step and is stored, because later branches of the reducer read it again.
 */
export const initialState = (v2: boolean): FlowState => ({
  step: v2 ? 'role' : 'mission',
  v2,
  goals: [],
  priorities: [],
  missionIntent: '',
  contextInput: '',
  connectedSources: {},
  about: '',
  proposeError: null,
});

/** A ranking survives a trip back to the gallery, and what is new lands at the bottom. */
function mergePriorities(existing: string[], goals: string[], role?: string): string[] {
  // Goals come before the suggestions for the role, so among new entries the owner's own picks
  // rank higher.
  const candidates = [...goals, ...suggestedFor(role)];
  // Keeps the existing order but drops ids that are no longer a goal or a suggestion. Custom
  // entries are exempt, since they are not in the gallery and would be lost here. With [b,
  // custom:x, a] existing, goals [a, c] and suggestion d, this keeps [custom:x, a], and the result
  // is [custom:x, a, c, d].
  const kept = existing.filter((id) => candidates.includes(id) || isCustomPriority(id));
  return [...new Set([...kept, ...candidates])];
}

/** Only the first: the mission's words choose the pack, and the concierge gets the whole ranking anyway. */
const missionOf = ([top]: string[]) => (top ? priorityLabel(top) : 'Help me get started');

/**
 * Lays the changes over a copy of the old state, so a case has to name only the fields it alters.
 */
export const reducer = (state: FlowState, action: FlowAction): FlowState => ({
  ...state,
  ...changes(state, action),
});

function changes({ v2, goals, priorities, role }: FlowState, action: FlowAction): Partial<FlowState> {
  switch (action.type) {
    case 'role_selected':
      return { role: action.role };
    case 'role_continue':
    case 'priorities_back':
      return { step: 'goals' };
    case 'goals_toggled':
      // A second toggle removes the goal; a first one appends it, so goals stay in the order of
      // picking.
      return {
        goals: goals.includes(action.id) ? goals.filter((id) => id !== action.id) : [...goals, action.id],
      };
    case 'goals_back':
      return { step: 'role' };
    case 'goals_continue':
      // The merge happens on leaving the gallery, not on each toggle, so a goal switched off and
      // on again there keeps its rank.
      return { step: 'priorities', priorities: mergePriorities(priorities, goals, role) };
    case 'priorities_changed':
      return { priorities: action.priorities };
    case 'priorities_continue':
      // v2 has no mission question, so the mission is derived from the top priority here. The
      // other flow sets it in mission_submitted.
      return { step: 'setup', missionIntent: missionOf(priorities) };
    case 'setup_to_connect':
      return { step: 'connect', proposeError: null };
    case 'connect_back':
      return { step: 'setup' };
    case 'connect_committed':
    case 'vault_review': {
      // Takes the type off so that the rest can be spread into the state. The rest includes the
      // vault only for vault_review, which stops at the reveal step first.
      const { type, ...answers } = action;
      return {
        ...answers,
        step: type === 'vault_review' ? 'vaultReveal' : 'researching',
        proposeError: null,
      };
    }
    case 'vault_reveal_back':
      return { step: 'connect' };
    case 'mission_submitted':
      return { step: 'setup', contextInput: action.contextInput, missionIntent: action.missionIntent };
    case 'setup_back':
    case 'review_back':
      // In v2, going back from the review passes over the profile and lands on the priorities.
      return { step: v2 ? 'priorities' : 'mission' };
    case 'setup_continue':
    case 'propose_started':
      return { step: 'researching', proposeError: null };
    case 'propose_succeeded':
      return { step: v2 ? 'profile' : 'review', proposal: action.proposal, proposeError: null };
    case 'propose_failed':
      // Returns to setup with the message; the next attempt clears it.
      return { step: 'setup', proposeError: action.error };
    case 'profile_confirmed':
    // A failed commit shares this case: it shows the review again, with the proposal still in the
    // state.
    case 'commit_failed':
      return { step: 'review' };
    case 'review_submitted':
      return { step: 'committing', approved: action.approved };
    case 'commit_succeeded': {
      // Two of the fields are renamed to created… in the state, so this action cannot be spread as
      // the answers above are.
      const { agentId, playbookId, installedPackId, installedPackName } = action;
      return {
        step: 'firstRun',
        createdAgentId: agentId,
        createdPlaybookId: playbookId,
        installedPackId,
        installedPackName,
      };
    }
  }
}
