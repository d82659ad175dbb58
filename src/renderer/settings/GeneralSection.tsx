/*
 * Draws the General page of the settings, where each setting is a small component with its own
 * query and its own mutation. A change is sent to the api at once, and after success the query is
 * read again, so the controls show what is stored and not what was clicked. The default model and
 * the inbox switch belong to the active workspace, while the daily scan is read and saved without
 * a workspace id. Getting started is the exception: it stores no choice, but runs a chain of
 * resets and then leads back to Home.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import {
  describeSystemDefault,
  offeredModels,
  orphanModelEntry,
} from '#renderer/chat/composer/modelChoices.ts';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { TAVRIN_AUTO, TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';

/**
 * The approval and the tools rows are fixed text with no query behind them; the other rows load
 * for themselves, so one slow answer does not hold up the rest of the page.
 */
export function GeneralSection() {
  return (
    <>
      <PageHeading title="General" subtitle="How agents work in this workspace." />
      <Sheet>
        <DefaultModelSetting />
        <SettingRow
          id="default-approval"
          label="Default Approval Mode"
          description="Each workflow and schedule says for itself which of its steps wait for you."
        >
          <span className="text-ui text-ink-2">Set by each workflow</span>
        </SettingRow>
        <SettingRow
          id="allowed-tools"
          label="Always-allowed built-in tools"
          description="No approval that you give a built-in tool stands for later calls, so there is none to revoke."
        >
          <span className="text-ui text-ink-2">None</span>
        </SettingRow>
      </Sheet>
      <Sheet className="mt-4">
        <DararSetting />
        <NewInboxSetting />
        <GettingStartedSetting />
      </Sheet>
    </>
  );
}

/**
 * A Select value has to be a string, so this word stands in the list for a stored null. It is
 * turned back into null before saving and must not equal a model id.
 */
const NO_CHOICE = 'default';
const MODES = [
  { value: TAVRIN_AUTO, label: 'Tavrin Auto' },
  { value: TAVRIN_PRIVATE, label: 'Tavrin Private' },
];

/**
 * An unset preference shows as the default entry, and picking that entry saves null. The hint to
 * add a key waits until loading is over, since an empty model list before then proves nothing.
 */
function DefaultModelSetting() {
  const workspaceId = useActiveProjectId();
  const { keyStatus, isManaged, isLoading } = useModelAccess();
  const { data, refetch } = api.settings.getPreferences.useQuery({ workspaceId });
  const save = api.settings.setDefaultModel.useMutation({ onSuccess: () => refetch() });
  const models = offeredModels(keyStatus, isManaged);
  const orphan = orphanModelEntry(data?.defaultModel, models);
  // The value in use has to be among the options, or the Select would have nothing to show for it.
  // So a mode stays listed without managed access if it is the stored one: with TAVRIN_AUTO stored
  // and isManaged false, that mode is offered and TAVRIN_PRIVATE is not. The orphan entry, worked
  // out from the stored model and the offered ones, goes last.
  const options = [
    {
      value: NO_CHOICE,
      label: models.length > 0 ? `Default (${describeSystemDefault(keyStatus, isLoading)})` : 'Default',
    },
    ...MODES.filter(({ value }) => isManaged || value === data?.defaultModel),
    ...[...models, ...(orphan ? [orphan] : [])].map(({ id, name }) => ({ value: id, label: name })),
  ];
  return (
    <SettingRow
      id="default-model"
      label="Default Model"
      description="Used where neither the chat nor the agent names a model."
      scope={models.length === 0 && !isLoading ? 'Add a key under Credentials to choose one.' : undefined}
    >
      <Select
        id="default-model"
        className="w-60"
        options={options}
        disabled={!data}
        value={data?.defaultModel ?? NO_CHOICE}
        onValueChange={(model) => save.mutate({ workspaceId, model: model === NO_CHOICE ? null : model })}
      />
      <SettingFeedback mutation={save} />
    </SettingRow>
  );
}

/**
 * Gives the values '0' to '23' with labels in the style of the user's locale, so 13 reads as 1:00
 * PM in American English. The date is arbitrary, as only the hour is printed.
 */
const HOURS = Array.from({ length: 24 }, (_, hour) => ({
  value: String(hour),
  label: new Date(2000, 0, 1, hour).toLocaleTimeString(undefined, { timeStyle: 'short' }),
}));

/**
 * The switch sends enabled alone, without an hour. The hour list is drawn only while the scan is
 * on, so it sends enabled: true together with the number made from its string value.
 */
function DararSetting() {
  const { data, refetch } = api.settings.getDararConfig.useQuery();
  const save = api.settings.setDarar.useMutation({ onSuccess: () => refetch() });
  return (
    <SettingRow
      id="darar-toggle"
      label="Daily insight scan"
      description="Once a day Tavrin looks through your work for what needs following up."
    >
      <Switch
        id="darar-toggle"
        label=""
        labelHidden
        checked={data?.enabled ?? false}
        disabled={!data || save.isPending}
        onCheckedChange={(enabled) => save.mutate({ enabled })}
      />
      {data?.enabled && (
        <Select
          aria-label="Time of the scan"
          className="w-28"
          options={HOURS}
          value={String(data.hour)}
          onValueChange={(hour) => save.mutate({ enabled: true, hour: Number(hour) })}
        />
      )}
      <SettingFeedback mutation={save} />
    </SettingRow>
  );
}

function NewInboxSetting() {
  const workspaceId = useActiveProjectId();
  const queryClient = useQueryClient();
  const { data, refetch } = api.settings.getNewInboxEnabled.useQuery({ workspaceId });
  // Besides its own value this refreshes the cached moduleActive answers, which other parts of the
  // window may be showing. The key is nested because tRPC keeps the procedure path as an array
  // inside the query key. Returning the promise keeps the mutation pending, and so the switch
  // disabled, until both have been read.
  const save = api.settings.setNewInboxEnabled.useMutation({
    onSuccess: () =>
      Promise.all([refetch(), queryClient.invalidateQueries({ queryKey: [['programs', 'moduleActive']] })]),
  });
  return (
    <SettingRow
      id="new-inbox-toggle"
      label="New inbox"
      description="One row per email, with search, filters and next steps. Off brings back the earlier layout."
      scope={
        data?.fixedBy
          ? `Set by ${data.fixedBy} for this launch.`
          : 'Saved for this workspace. Takes effect right away.'
      }
    >
      <Switch
        id="new-inbox-toggle"
        label=""
        labelHidden
        checked={data?.enabled ?? false}
        disabled={!data || save.isPending || Boolean(data.fixedBy)}
        onCheckedChange={(enabled) => save.mutate({ workspaceId, enabled })}
      />
      <SettingFeedback mutation={save} />
    </SettingRow>
  );
}

function GettingStartedSetting() {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { client, onboarding } = api.useUtils();
  const { data: loadedFastStart } = api.settings.getFastStartEnabled.useQuery();
  const { data: hasAdvancedWizard } = api.settings.getAdvancedWizardEnabled.useQuery();
  // The steps run in order, and one that fails stops those after it, except the read of the flag.
  // That flag is asked for anew because it decides which reset runs; if the question fails, the
  // value loaded with the page is used. The invalidation comes last, so that the onboarding
  // queries read the state after the resets.
  async function restartGettingStarted() {
    await client.onboarding.resetTour.mutate();
    const fastStart = await client.settings.getFastStartEnabled.query().catch(() => loadedFastStart);
    await client.onboarding[fastStart ? 'resetSetupCards' : 'resetOnboarding'].mutate({ workspaceId });
    await onboarding.invalidate();
  }
  // What fromHere returns at the start of the mutation is handed to onSuccess as its third
  // argument, here leadOn. It is thus taken where the button was pressed, not where the user may
  // have gone by the time the resets are done. Going to Home is passed as a callback, and leadOn
  // decides about calling it.
  const restart = useMutation({
    mutationFn: restartGettingStarted,
    onMutate: fromHere,
    onSuccess: (_done, _sent, leadOn) =>
      leadOn('The first steps are on Home again', () => void navigate('/')),
  });
  return (
    <SettingRow
      id="getting-started"
      label="Getting started"
      description="Show the tours and the first steps again. Your work stays as it is."
    >
      <Button size="sm" pending={restart.isPending} onClick={() => restart.mutate()}>
        Restart getting started
      </Button>
      {hasAdvancedWizard && (
        <Button size="sm" onClick={() => void navigate('/onboarding/advanced')}>
          Advanced setup
        </Button>
      )}
      <SettingFeedback mutation={restart} />
    </SettingRow>
  );
}
