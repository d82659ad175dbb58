/*
 * Offers the company facts that wait for approval, with a tick box for each and, if the payload
 * has one, an editable profile. The candidates come from a query that runs while the item is open;
 * the card itself remembers just the ids that were unticked. Confirm sends the remaining ids with
 * the profile, and "Not now" dismisses the item. Either success drops the unsent profile text and
 * refreshes the room's queries, and an item that is no longer open shrinks to one settled line.
 */
import { Building2 } from 'lucide-react';
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { MAX_SETUP_PROFILE_CHARS, type RoomSetupItemOf } from '#shared/rooms/index.ts';
import { SettledLine, SetupCard, StatusDot } from './SetupCard.tsx';
import { useRefreshRoom } from './useRefreshRoom.ts';

const WHILE_READING_MS = 2000;

interface FactsCardProps {
  item: RoomSetupItemOf<'facts'>;
  workspaceId: string;
  programId: string;
}

export function FactsCard({ item, ...room }: FactsCardProps) {
  const isOpen = item.state === 'open';
  const { data, error } = api.programs.companyFactsWaiting.useQuery(
    { workspaceId: room.workspaceId },
    {
      enabled: isOpen,
      staleTime: 0,
      // Polls every 2 seconds while the last answer says that documents are still being read;
      // false ends the polling, so a finished reading costs no more requests.
      refetchInterval: ({ state }) => (state.data?.isReading ? WHILE_READING_MS : false),
    },
  );
  // Holds the unticked ids rather than the ticked ones, so a fact that a later poll brings in
  // starts out ticked.
  const [leftOut, setLeftOut] = useState<string[]>([]);
  const [profile, setProfile, forgetSent] = useUnsentText(`profile:${item.id}`, item.payload.profile);
  const refresh = useRefreshRoom();
  // Returning the refresh keeps the mutation pending until the room has been read again.
  const onSuccess = () => {
    forgetSent(profile);
    return refresh();
  };
  const confirm = api.programs.confirmCompanyFactsCard.useMutation({ onSuccess });
  const dismiss = api.programs.dismissRoomSetupItem.useMutation({ onSuccess });
  // Must stay below the hooks: an item can settle while it is mounted, and React needs the same
  // hooks on each render.
  if (!isOpen)
    return (
      <SettledLine
        text={item.state === 'applied' ? 'Company facts confirmed.' : 'Company facts left for later.'}
      />
    );

  const card = { ...room, itemId: item.id };
  const candidates = data?.candidates ?? [];
  // With candidates a, b, c and b unticked, this gives a and c. An empty result still allows
  // Confirm if the profile has text.
  const entityIds = candidates.map(({ id }) => id).filter((id) => !leftOut.includes(id));
  return (
    <SetupCard
      flag="Approval"
      icon={<Building2 className="size-4" />}
      title="Confirm company facts"
      subtitle="Untick what is not right. Nothing is saved until you choose Confirm."
      error={(confirm.error ?? dismiss.error ?? error)?.message}
      actions={
        <>
          <Button
            variant="accent"
            size="sm"
            pending={confirm.isPending}
            disabled={entityIds.length === 0 && profile.trim() === ''}
            onClick={() => confirm.mutate({ ...card, entityIds, profile })}
          >
            Confirm
          </Button>
          <Button variant="quiet" size="sm" disabled={confirm.isPending} onClick={() => dismiss.mutate(card)}>
            Not now
          </Button>
        </>
      }
    >
      {candidates.map(({ id, name, summary }) => (
        <Checkbox
          key={id}
          checked={!leftOut.includes(id)}
          onCheckedChange={(isOn) =>
            setLeftOut(isOn ? leftOut.filter((other) => other !== id) : [...leftOut, id])
          }
          label={
            <>
              {name}
              {summary && <span className="block text-small text-ink-2">{summary}</span>}
            </>
          }
        />
      ))}
      {data?.isReading && (
        <StatusDot tone="pending">
          Reading {item.payload.readingDocs.join(', ') || 'your knowledge'}…
        </StatusDot>
      )}
      {data && !data.isReading && candidates.length === 0 && (
        <p className="text-ui text-ink-2">No facts are waiting.</p>
      )}
      {item.payload.profile !== undefined && (
        <Field label="Profile" hint="What your company sells, and to whom.">
          <TextArea
            value={profile}
            maxLength={MAX_SETUP_PROFILE_CHARS}
            onChange={(event) => setProfile(event.target.value)}
          />
        </Field>
      )}
    </SetupCard>
  );
}
