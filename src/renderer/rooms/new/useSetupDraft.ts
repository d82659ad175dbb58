/** The form's own copy of a stored setup, and every way in which the two meet. */
import { useCallback, useEffect, useState } from 'react';
import { useNavigate } from 'react-router';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import {
  draftKey as unsentKey,
  forgetUnsentFields,
  keepUnsent,
  readUnsent,
  useUnsentText,
} from '#renderer/shell/unsentWork.ts';
import { isRecord } from '#shared/isRecord.ts';
import type {
  ProgramRoomOperationalPlan as Plan,
  ProgramRoomProposal,
  ProgramRoomSetup,
} from '#shared/rooms/index.ts';
import { existingAgentIdsOf, newColleaguesOf } from './planEdits.ts';
import { prettyError } from './prettyError.ts';

interface SetupCopy {
  setupId: string;
  /** The revision that the copy was taken from. */
  setupRevision: number;
  proposal: ProgramRoomProposal;
  operationalPlan: Plan;
  source: 'llm' | 'fallback';
  capabilityNotes: { workFrom: string[]; gaps: { integrationId: string; name: string }[] };
  packSuggestion: { packId: string; name: string; tagline: string } | null;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const parseCapabilityNotes = ({ workFrom, gaps }: Record<string, unknown>): SetupCopy['capabilityNotes'] => ({
  workFrom: listOf(workFrom).filter((name) => typeof name === 'string'),
  gaps: listOf(gaps)
    .filter(isRecord)
    .flatMap(({ integrationId, name }) =>
      typeof integrationId === 'string' && typeof name === 'string' ? [{ integrationId, name }] : [],
    ),
});

const copyOf = (stored: ProgramRoomSetup): SetupCopy => ({
  setupId: stored.id,
  setupRevision: stored.currentRevision,
  proposal: stored.proposal,
  operationalPlan: stored.operationalPlan,
  source: stored.capabilityNotes.proposalSource === 'llm' ? 'llm' : 'fallback',
  capabilityNotes: parseCapabilityNotes(stored.capabilityNotes),
  packSuggestion: null,
});

/** The form's last copy: the owner may have to leave to connect an account. */
const copyKey = (workspaceId: string) => unsentKey(workspaceId, 'new room:plan');

/** What the owner has typed is not stored, so it wins over the revision that it was typed over. */
function restored(stored: ProgramRoomSetup, workspaceId: string): SetupCopy {
  const copy = JSON.parse(readUnsent(copyKey(workspaceId)) ?? 'null') as SetupCopy | null;
  return copy?.setupId === stored.id && copy.setupRevision >= stored.currentRevision ? copy : copyOf(stored);
}

export const INTENT_FIELD = 'new room';

/** With `resumes`, it begins with the draft that the window was last at. */
export function useSetupDraft(workspaceId: string, resumes: boolean) {
  const draftKey = `tavrin.room-setup.${workspaceId}`;
  const navigate = useNavigate();
  const { programs, agents } = api.useUtils();
  const [setupId, setSetupId] = useState(() => (resumes && localStorage.getItem(draftKey)) || '');
  const [copy, setCopy] = useState<SetupCopy | null>(null);
  const [error, setError] = useState('');
  const [keptIntent, keepIntent, forgetSent] = useUnsentText(INTENT_FIELD);
  const { data: stored, isLoading } = api.programs.getRoomSetup.useQuery(
    { workspaceId, setupId },
    { enabled: setupId !== '', staleTime: 0, gcTime: 0 },
  );
  // A newer revision replaces the copy. A refusal that made the form look again stays: it says why edits are gone.
  if (stored?.status === 'draft' && stored.currentRevision > (copy?.setupRevision ?? 0)) {
    setCopy(copy ? copyOf(stored) : restored(stored, workspaceId));
  }
  useEffect(() => {
    if (copy) keepUnsent(copyKey(workspaceId), JSON.stringify(copy));
  }, [copy, workspaceId]);

  const change = (patch: (current: SetupCopy) => Partial<SetupCopy>) =>
    setCopy((current) => current && { ...current, ...patch(current) });
  const reload = () => programs.getRoomSetup.invalidate({ workspaceId, setupId });
  const reporting = {
    onMutate: () => setError(''),
    onError({ message }: { message: string }) {
      setError(prettyError(message));
      // Another window may have moved the setup on.
      void reload();
    },
  };
  function takeRevision(setup: ProgramRoomSetup) {
    change(({ setupId: current }) =>
      current === setup.id
        ? { operationalPlan: setup.operationalPlan, setupRevision: setup.currentRevision }
        : {},
    );
    // The cache tells its readers later than the state does, so the copy is never taken for the older one.
    programs.getRoomSetup.setData({ workspaceId, setupId: setup.id }, setup);
  }

  const propose = api.programs.proposeFromIntent.useMutation({
    ...reporting,
    onSuccess(answer, { intent }) {
      forgetSent(intent);
      localStorage.setItem(draftKey, answer.setupId);
      setSetupId(answer.setupId);
      setCopy(answer);
    },
  });
  const revise = api.programs.reviseRoomSetupGoal.useMutation({
    ...reporting,
    onSuccess(answer) {
      // These are not drafted again, and the stored ones lack what the owner has typed.
      change(({ proposal: { name, roomHandle, description, guardrailsText } }) => ({
        ...answer,
        proposal: { ...answer.proposal, name, roomHandle, description, guardrailsText },
      }));
      void reload();
    },
  });
  const save = api.programs.saveRoomSetupPlan.useMutation({ ...reporting, onSuccess: takeRevision });
  const addConnector = api.programs.addRoomSetupConnector.useMutation({
    ...reporting,
    onSuccess({ setup }) {
      takeRevision(setup);
      void programs.roomSetupReadiness.invalidate();
    },
  });
  const create = api.programs.create.useMutation({
    onMutate() {
      reporting.onMutate();
      return fromHere();
    },
    onError: reporting.onError,
    onSuccess({ programId }, _sent, leadOn) {
      void programs.list.invalidate();
      void programs.crewDirectory.invalidate();
      void programs.indexSummary.invalidate();
      void agents.invalidate();
      leave(programId, leadOn);
    },
  });

  /** There is nothing to resume once the room is made. */
  const leave = useCallback(
    (programId: string, leadOn: LeadOn) => {
      localStorage.removeItem(draftKey);
      forgetUnsentFields(workspaceId, 'new room:');
      leadOn('Room created', (isThere) => {
        void navigate(`/programs/${encodeURIComponent(programId)}`, { replace: isThere });
      });
    },
    [draftKey, workspaceId, navigate],
  );
  const madeBefore = stored?.activationResult?.programId;
  useEffect(() => {
    if (madeBefore) leave(madeBefore, fromHere());
  }, [madeBefore, leave]);

  const revision = { workspaceId, setupId, expectedRevision: copy?.setupRevision ?? 0 };
  return {
    copy,
    revision,
    error,
    isRestoring: !copy && isLoading,
    planDirty: JSON.stringify(copy?.operationalPlan) !== JSON.stringify(stored?.operationalPlan),
    isDrafting: propose.isPending,
    isRevising: revise.isPending,
    isSaving: save.isPending || addConnector.isPending,
    isCreating: create.isPending,
    editProposal: (patch: Partial<ProgramRoomProposal>) =>
      change(({ proposal }) => ({ proposal: { ...proposal, ...patch } })),
    editPlan: (edit: (plan: Plan) => Plan) =>
      change(({ operationalPlan }) => ({ operationalPlan: edit(operationalPlan) })),
    draftFrom: (intent: string) => propose.mutate({ workspaceId, intent }),
    reviseGoal: (goalText: string) => revise.mutate({ ...revision, goalText }),
    savePlan: (operationalPlan: Plan, onSuccess?: () => void) =>
      save.mutate({ ...revision, operationalPlan }, { onSuccess }),
    addConnector: (connectionId: string) => addConnector.mutate({ ...revision, connectionId }),
    /** `material` is what the owner has pasted for the room to work from. */
    activate(material: string) {
      if (!copy) return;
      const { crew: _crew, existingAgents: _agents, responsibilities: _jobs, ...details } = copy.proposal;
      const { setupRevision, operationalPlan } = copy;
      create.mutate({
        ...details,
        workspaceId,
        newColleagues: newColleaguesOf(operationalPlan),
        existingAgentIds: existingAgentIdsOf(operationalPlan),
        firstRun: {
          originalIntent: stored?.originalIntent ?? '',
          sourceMode: material ? 'provided' : 'connected',
          sourceText: material,
        },
        setupId,
        setupRevision,
        operationalPlan,
      });
    },
    /** The description, until there is a draft of it. */
    keptIntent,
    keepIntent,
    backToIntent() {
      localStorage.removeItem(draftKey);
      keepUnsent(copyKey(workspaceId), undefined);
      setSetupId('');
      setCopy(null);
      setError('');
    },
  };
}

export type SetupDraft = ReturnType<typeof useSetupDraft>;

export interface StepProps {
  form: SetupDraft;
  copy: SetupCopy;
  onBack: () => void;
  onNext: () => void;
}
