/*
 * Asks what a new room is for, and below that offers rooms that need no description. The form
 * holds no text itself: the caller passes `intent` in, stores each change, and gets the trimmed
 * text back on submit. That lets several creation flows share it while each keeps its own storage,
 * errors and button label. Restoring an archived room is a mutation made here, which refreshes the
 * program queries and then opens the room.
 */
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Step } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { ReadyMadePrograms } from '../packs/ReadyMadePrograms.tsx';
import { CardError } from '../setup/SetupCard.tsx';

/**
 * Counted after trimming: "  Hiring  " has 6 characters left and keeps the button disabled, while
 * "Track grants" has 12 and passes.
 */
const MIN_INTENT = 8;
const EXAMPLE =
  'e.g. Keep an eye on new AI-safety and transportation grant programs in WA and OR; track deadlines and flag the ones worth applying to.';

interface DescribeRoomProps {
  eyebrow?: string;
  title?: string;
  text: string;
  /**
   * Limits typing only. A longer `intent` set by the caller is shown whole, since the browser does
   * not cut values set from code.
   */
  maxLength?: number;
  intent: string;
  onChange: (intent: string) => void;
  error: string | undefined;
  /** What the button says. */
  action: string;
  /**
   * Makes the text read-only as well, so what is shown stays what was sent.
   */
  isPending: boolean;
  disabled?: boolean;
  onSubmit: (intent: string) => void;
  onCancel?: () => void;
  children?: ReactNode;
}

/** The question that every new room begins with. */
export function DescribeRoom({
  title = 'What should this room look after?',
  maxLength = 4000,
  intent,
  isPending,
  ...props
}: DescribeRoomProps) {
  // Needed for the default Cancel, which goes to `/programs` when the caller passes no `onCancel`.
  const navigate = useNavigate();
  return (
    <Step
      eyebrow={props.eyebrow}
      title={title}
      text={props.text}
      actions={
        <>
          <Button variant="quiet" onClick={props.onCancel ?? (() => void navigate('/programs'))}>
            Cancel
          </Button>
          <Button
            variant="accent"
            disabled={props.disabled || intent.trim().length < MIN_INTENT}
            pending={isPending}
            onClick={() => props.onSubmit(intent.trim())}
          >
            {props.action}
          </Button>
        </>
      }
    >
      <TextArea
        autoFocus
        aria-label={title}
        rows={5}
        maxLength={maxLength}
        placeholder={EXAMPLE}
        readOnly={isPending}
        value={intent}
        onChange={(event) => props.onChange(event.target.value)}
      />
      <CardError message={props.error} />
      {props.children}
    </Step>
  );
}

/** The rooms that need no description. */
export function OtherRooms({ intent }: { intent: string }) {
  return (
    <>
      <ArchivedPrograms workspaceId={useActiveProjectId()} />
      <ReadyMadePrograms intent={intent} heading="Or start from a ready-made room" />
    </>
  );
}

function ArchivedPrograms({ workspaceId }: { workspaceId: string }) {
  const navigate = useNavigate();
  const { programs } = api.useUtils();
  // The empty default hides the section while the list loads and also when loading fails.
  const { data: archived = [] } = api.programs.listArchived.useQuery({ workspaceId }, { staleTime: 0 });
  // One mutation serves all rows, so a row shows as pending only if its id is the one in
  // `variables`. The refresh below belongs to the hook and runs even if the user has left. The
  // navigation is passed to `mutate`, so it is dropped once this component is gone.
  const restore = api.programs.setProgramArchived.useMutation({
    onSuccess: () => void programs.invalidate(),
    onError: toastError,
  });
  if (archived.length === 0) return null;
  return (
    <PageGroup title="Archived rooms" className="mt-8">
      <Sheet className="divide-y divide-line text-ui">
        {archived.map(({ id, name, roomHandle, description }) => (
          <div key={id} className="flex items-center gap-3 px-4 py-3">
            <div className="min-w-0 flex-1">
              <p className="truncate font-semibold">
                {name} <span className="ml-1 text-small font-normal text-ink-2">{roomHandle}</span>
              </p>
              <p className="text-ink-2">{description}</p>
            </div>
            <Button
              size="sm"
              aria-label={`Restore ${name}`}
              pending={restore.isPending && restore.variables.programId === id}
              onClick={() =>
                restore.mutate(
                  { workspaceId, programId: id, archived: false },
                  { onSuccess: () => void navigate(`/programs/${encodeURIComponent(id)}`) },
                )
              }
            >
              Restore
            </Button>
          </div>
        ))}
      </Sheet>
    </PageGroup>
  );
}
