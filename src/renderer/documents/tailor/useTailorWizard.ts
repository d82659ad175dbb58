/*
 * Holds the state and the server calls of the tailoring wizard. Its start values come from the
 * address and from session storage, and the user can replace them by choosing or importing a
 * document and by pasting or loading requirements. The analysis works on those two inputs, and its
 * checks, less the excluded ones, become the provenance of the new copy. After creation it can
 * lead on to the copy, where the review starts proposing by itself.
 */
import { useEffect, useState } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { z } from 'zod';
import type { AnalysedCheck, TailorCheck } from '#shared/schemas/tailoring.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { TEXT_TYPES } from '../page/documentFacts.ts';

const START_KEY = 'startTailor:new';

const given = z.string().nullish();
/** What an opportunity leaves for the wizard that it opens. */
const StartSchema = z.object({
  requirements: given,
  baseArtifactId: given,
  sourceTitle: given,
  opportunityId: given,
});

/**
 * Reads nothing unless the address asks for a start. The stored base document wins over the one in
 * the address; if the stored text is not valid JSON or has the wrong shape, only the address
 * counts.
 */
function readStart(search: URLSearchParams): z.infer<typeof StartSchema> {
  if (search.get('startTailor') !== '1') return {};
  const baseArtifactId = search.get('tailorBase');
  try {
    const start = StartSchema.parse(JSON.parse(sessionStorage.getItem(START_KEY) ?? '{}'));
    return { ...start, baseArtifactId: start.baseArtifactId ?? baseArtifactId };
  } catch {
    return { baseArtifactId };
  }
}

/**
 * Gives each kept check its first status. An autoCheckable one becomes 'auto' whatever its
 * coverage; of the rest, 'passing' becomes 'presumed', which the user still has to confirm, while
 * 'partial' and 'failing' become 'pending'.
 */
function firstStatus({ autoCheckable, coverage }: AnalysedCheck): TailorCheck['status'] {
  if (autoCheckable) return 'auto';
  return coverage === 'passing' ? 'presumed' : 'pending';
}

export type TailorWizardState = ReturnType<typeof useTailorWizard>;

export function useTailorWizard() {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const [search] = useSearchParams();
  // Read in the state initialiser, so it happens before the effect below removes the entry and is
  // kept for later renders. Removing it stops a later wizard from starting with old requirements.
  const [start] = useState(() => readStart(search));
  useEffect(() => sessionStorage.removeItem(START_KEY), []);

  const [step, setStep] = useState(1);
  const [baseId, setBaseId] = useState(start.baseArtifactId ?? null);
  // Documents imported as plain text while this wizard is open, remembered for the hint under the
  // selection.
  const [textOnlyIds, setTextOnlyIds] = useState<string[]>([]);
  const [requirements, setRequirements] = useState(start.requirements ?? '');
  const [sourceLabel, setSourceLabel] = useState<string>();
  const [excludedIds, setExcludedIds] = useState<string[]>([]);

  const listed = api.artifacts.list.useQuery({ workspaceId }).data ?? [];
  const bases = listed.filter(({ type }) => TEXT_TYPES.includes(type));
  // Undefined while the list loads, or when the id belongs to a document that is not of a text
  // type.
  const base = bases.find(({ id }) => id === baseId);

  const importBase = api.artifacts.importBaseDocument.useMutation({
    onError: toastError,
    onSuccess: async (file) => {
      if (file.canceled) return;
      // Wait for the list first: base is looked up in it, so an id set earlier would select
      // nothing for a moment.
      await utils.artifacts.list.invalidate();
      setBaseId(file.id);
      if (file.fidelity === 'structured')
        return void toast.success(`Imported ${file.name} as your base document`);
      setTextOnlyIds((ids) => [...ids, file.id]);
      toast.warning('PDF imported as text only — layout and formatting are lost');
    },
  });
  const loadRequirements = api.artifacts.extractRequirementsFile.useMutation({
    onError: toastError,
    onSuccess: (file) => {
      if (file.canceled) return;
      setRequirements(file.text);
      setSourceLabel(file.name);
      toast.success(`Loaded requirements from ${file.name}`);
    },
  });
  const analysis = api.artifacts.tailorAnalyze.useMutation({ onError: toastError });
  // The value that fromHere returns at the start arrives as leadOn. The plain success toast
  // appears only when leadOn returns true. The isJustTailored flag in the navigation state is what
  // lets the review ask for proposals unprompted.
  const creation = api.artifacts.createTailorClone.useMutation({
    onMutate: fromHere,
    onError: toastError,
    onSuccess({ id }, _sent, leadOn) {
      void utils.artifacts.list.invalidate();
      const done = 'Tailored copy created — your template is untouched';
      const isThere = leadOn(done, () => {
        void navigate(`/artifacts/${encodeURIComponent(id)}?tailor=1`, { state: { isJustTailored: true } });
      });
      if (isThere) toast.success(done);
    },
  });

  // Exclusions refer to the checks of the previous analysis, so they are cleared before a new one
  // starts.
  const analyse = () => {
    if (!workspaceId) return void toast.error('No active workspace. Open a workspace and try again.');
    if (!base) return void toast.error('Pick a base document first.');
    setStep(2);
    setExcludedIds([]);
    analysis.mutate({ baseArtifactId: base.id, workspaceId, requirementsText: requirements });
  };

  // Excluded checks are stored as 'dismissed' and not left out, so the review still lists them as
  // skipped. With 5 checks and 2 excluded, all 5 are sent. A base named "Bid" gives "Bid —
  // tailored".
  const create = () => {
    if (!base) return void toast.error('Pick a base document first.');
    const { opportunityId } = start;
    creation.mutate({
      baseArtifactId: base.id,
      name: `${base.name} — tailored`,
      provenance: {
        baseArtifactId: base.id,
        requirementsSources: [
          { kind: 'paste', label: sourceLabel ? `Loaded from ${sourceLabel}` : 'Pasted requirements' },
        ],
        checks: (analysis.data?.checks ?? []).map((check) => ({
          ...check,
          status: excludedIds.includes(check.id) ? 'dismissed' : firstStatus(check),
          regenCount: 0,
        })),
        ...(opportunityId && { rfpRecord: { opportunityId } }),
        createdAt: new Date().toISOString(),
      },
    });
  };

  return {
    step,
    // Changes the step only; document, requirements and the last analysis are kept.
    back: () => setStep(1),
    sourceTitle: start.sourceTitle,
    bases,
    base,
    setBaseId,
    isTextOnly: base !== undefined && (textOnlyIds.includes(base.id) || base.fileFormat === 'pdf'),
    importBase: () => importBase.mutate({ workspaceId }),
    isImporting: importBase.isPending,
    requirements,
    setRequirements,
    sourceLabel,
    loadRequirements,
    analysis,
    analyse,
    excludedIds,
    setExcludedIds,
    create,
    isCreating: creation.isPending,
  };
}
