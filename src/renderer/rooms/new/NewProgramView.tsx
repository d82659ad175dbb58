/*
 * Chooses how a new room gets made and carries out the direct way. Two workspace settings and the
 * `lead` parameter decide between the stepwise setup, a room around one agent, and a room from a
 * single description. The last two share `useCreateFromIntent`, which sends the description,
 * refreshes the cached lists and leads to the room. The answer may instead name a ready-made room;
 * then nothing is left behind, and the description form offers that room beside a second way to
 * submit.
 */
import { useIsMutating } from '@tanstack/react-query';
import { getMutationKey } from '@trpc/react-query';
import { useState } from 'react';
import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { ReadyMadePrograms } from '../packs/ReadyMadePrograms.tsx';
import { DescribeRoom, OtherRooms } from './DescribeRoom.tsx';
import { NewProgramSetup } from './NewProgramSetup.tsx';
import { prettyError } from './prettyError.ts';
import { INTENT_FIELD } from './useSetupDraft.ts';

const SETTING_UP = 'Setting up the room…';

/** A new room: around an agent (`?lead=`), from one description, or in four steps. */
export function NewProgramView() {
  const workspaceId = useActiveProjectId();
  const lead = useSearchParams()[0].get('lead');
  const interview = api.settings.getRoomSetupInterviewEnabled.useQuery({ workspaceId });
  // Asked only when there is a `lead`, as the answer matters to no other case.
  const oneTeammate = api.settings.getOneTeammateEnabled.useQuery(
    { workspaceId },
    { enabled: Boolean(lead) },
  );
  // The `lead` check is needed because a disabled query without data stays pending; the page would
  // otherwise remain blank for everyone who comes without one.
  if (interview.isPending || (lead && oneTeammate.isPending)) return null;
  // Also the way taken when the setting could not be loaded, since `data` is then undefined. The
  // keys here and below remount the form when the workspace changes, so no state carries over.
  if (!interview.data) return <NewProgramSetup key={workspaceId} />;
  return (
    <Page measure="question">
      {lead && oneTeammate.data ? (
        <AddToTeamRoom key={`${workspaceId}:${lead}`} agentId={lead} />
      ) : (
        <NewRoomFromIntent key={workspaceId} />
      )}
    </Page>
  );
}

/** Leads to the room once it is made. */
function useCreateFromIntent(onMade?: (intent: string) => void) {
  const navigate = useNavigate();
  const { programs, agents } = api.useUtils();
  const create = api.programs.createFromIntent.useMutation({
    onMutate: fromHere,
    // `leadOn` is what `fromHere` returned when the mutation began. It gets the message and a
    // function that opens the room, whose argument decides whether the history entry is replaced.
    onSuccess(made, { intent }, leadOn) {
      // No room was made, so the text is kept and nothing is refreshed. The form finds the
      // suggestion in `create.data`.
      if (made.kind === 'pack_match') return;
      onMade?.(intent);
      void programs.invalidate();
      void agents.invalidate();
      // An existing room brings its own route; for a new one the route is built from its id. The
      // description counts as used in both cases, so `onMade` has already run.
      const isNew = made.kind !== 'existing_room';
      const route = isNew ? `/programs/${encodeURIComponent(made.programId)}` : made.route;
      leadOn(isNew ? 'Room created' : 'There is a room for this already', (isThere) => {
        void navigate(route, { replace: isThere });
      });
    },
  });
  // Used below to count only this workspace's creations, so one running elsewhere does not block
  // this form.
  const workspaceId = useActiveProjectId();
  // It takes a while. Whoever comes back meanwhile finds the description again, and must not make a second room of it.
  const isMaking = useIsMutating({
    mutationKey: getMutationKey(api.programs.createFromIntent),
    predicate: ({ state }) =>
      (state.variables as { workspaceId: string } | undefined)?.workspaceId === workspaceId,
  });
  // `isPending` must come after the spread to replace the hook's own flag, which knows only of
  // mutations begun by this mounted instance. The count covers both forms, as they share the
  // mutation key.
  return {
    ...create,
    isPending: isMaking > 0,
    problem: create.error ? prettyError(create.error.message) : undefined,
  };
}

function AddToTeamRoom({ agentId }: { agentId: string }) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const agents = api.agents.list.useQuery({ workspaceId });
  // Read in two ways. During a refetch a remembered room does not redirect yet, but it does keep
  // the submit button disabled, so no second room can be made before the fresh answer is in.
  const membership = api.programs.directAgentMembership.useQuery({ workspaceId, agentId }, { staleTime: 0 });
  const create = useCreateFromIntent();
  // Undefined until the first edit, which lets the agent's role, or else its description, fill the
  // box. Clearing the box stores '', and `??` keeps that empty instead of bringing the suggestion
  // back.
  const [typed, setTyped] = useState<string>();
  const agent = agents.data?.find(({ id }) => id === agentId);
  // What is remembered may name a room that has been removed since.
  const led = membership.isFetching ? undefined : membership.data?.leads;
  // Replaces the entry, as going back to this address would only redirect again.
  if (led) return <Navigate to={led.route} replace />;
  // An agent counts as gone only when no fetch is running. If the list itself failed to load, its
  // error is shown as the detail.
  if (!agent) {
    return agents.isFetching ? null : (
      <ErrorState
        text="That agent is not there any more, so it can get no room."
        detail={agents.error?.message}
      />
    );
  }
  const { name, role, description } = agent;
  return (
    <DescribeRoom
      eyebrow="Create a room"
      title={`What should ${name} look after?`}
      text="Describe the outcome in everyday language. The room will ask for anything else it needs."
      maxLength={1000}
      intent={typed ?? (role?.trim() || description?.trim() || '')}
      onChange={setTyped}
      error={create.problem}
      action={create.isPending ? SETTING_UP : 'Create room'}
      isPending={create.isPending}
      disabled={Boolean(membership.data?.leads)}
      onSubmit={(intent) => create.mutate({ workspaceId, intent, leadAgentId: agentId })}
      onCancel={() => void navigate(-1)}
    />
  );
}

function NewRoomFromIntent() {
  const workspaceId = useActiveProjectId();
  // `fresh` wins over `pack`. The state is set during render, so React renders again before
  // showing anything, and the check on `hasChosen` keeps that from looping.
  const [query, setQuery] = useSearchParams();
  // Whoever chose a ready-made room is shown that, and not asked to describe one.
  const [hasChosen, setHasChosen] = useState(query.has('pack'));
  // The rail's "New room" leads here too.
  if (hasChosen && query.has('fresh')) setHasChosen(false);
  const [intent, setIntent, forgetSent] = useUnsentText(INTENT_FIELD);
  // The stored text is forgotten only once a room is there, so it survives a failure or a
  // suggestion.
  const create = useCreateFromIntent(forgetSent);
  // The first submit sends `ignorePackMatch` false. If a pack comes back, `match` is set, the
  // button reads "Create my own room" and the next submit sends true. That submit clears `data`,
  // so from then on the flag is read from `variables`, where it stays true for a retry.
  const match = create.data?.kind === 'pack_match' ? create.data.pack : undefined;
  // Who has turned the ready-made room down is not asked again when the creation fails.
  const ignorePackMatch = Boolean(match ?? create.variables?.ignorePackMatch);
  const action = match ? 'Create my own room' : 'Create room';
  if (hasChosen) {
    return (
      <>
        <PageHeading
          title="Add a room"
          actions={
            <Button variant="quiet" onClick={() => setHasChosen(false)}>
              Describe your own
            </Button>
          }
        />
        <ReadyMadePrograms intent="" heading="Ready-made rooms" />
      </>
    );
  }
  return (
    <>
      <DescribeRoom
        eyebrow="Create a room"
        text="Describe the outcome in everyday language. The room will ask for anything else it needs."
        intent={intent}
        onChange={(text) => {
          // The suggestion, the error and the refusal all belong to the earlier text. Resetting
          // drops them, so the changed text is matched against ready-made rooms afresh.
          setIntent(text);
          create.reset();
        }}
        error={create.problem}
        action={create.isPending ? SETTING_UP : action}
        isPending={create.isPending}
        onSubmit={(text) => create.mutate({ workspaceId, intent: text, ignorePackMatch })}
      >
        {match && (
          <div role="status" className="flex items-center gap-3 rounded-2 bg-well p-3 text-ui">
            <div className="min-w-0 flex-1">
              <p className="font-semibold">There is a ready-made room for this: {match.name}</p>
              <p className="text-ink-2">{match.tagline}</p>
            </div>
            <Button size="sm" onClick={() => setQuery({ pack: match.packId }, { replace: true })}>
              Show it
            </Button>
          </div>
        )}
      </DescribeRoom>
      <OtherRooms intent={intent} />
    </>
  );
}
