/*
 * Draws the two halves of a demo room: the conversation with its composer, and the wall of
 * records. Both read the same records query, the conversation to add digest lines to the timeline
 * and the wall to list each record. The slash menu offers prepared requests and form templates; a
 * picked request is remembered until sending, where it decides whether a review goes along.
 */
import { useRef, useState } from 'react';
import { createStore } from 'zustand';
import { DynamicPanelHost } from '#renderer/chat/panels/DynamicPanelHost.tsx';
import { listFormTemplates } from '#renderer/chat/session/formTemplates.ts';
import { initialLiveTurn } from '#renderer/chat/session/liveTurn.ts';
import { usePanels } from '#renderer/chat/session/usePanels.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { AVATAR_PALETTES, avatarFromSeed, serializeAvatar } from '#shared/avatars.ts';
import { textOf } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';
import { DEMO_RECORD_TYPES } from '#shared/rooms/index.ts';
import { RoomComposer } from '../composer/RoomComposer.tsx';
import { ProgramStandingLine } from '../composer/StandingLine.tsx';
import { RoomRow } from '../conversation/RoomRow.tsx';
import type { RoomParts } from '../screen/GenericProgramRoom.tsx';
import { useRoom } from '../screen/roomContext.ts';
import { RoomTimeline } from '../screen/RoomTimeline.tsx';
import { digestsOf, kvDetailLine, type KvConfig } from './kvConfigs.ts';

/** The conversation of a demo room, with a line for each batch of records, and its prepared requests and forms under "/". */
export function KvRoom({ config, timeline, composer }: { config: KvConfig } & RoomParts) {
  const { program } = useRoom();
  const { draft, sending } = composer;
  // A ref will do, as the picked request is read only on sending and nothing drawn depends on it.
  const queued = useRef<KvConfig['slashQueries'][number]>(undefined);
  // The list of personas may be empty; the speaker is then called "Coordinator" and the tooltip is
  // the plain name.
  const [lead] = program.personas;
  const name = lead?.name ?? 'Coordinator';
  // Until the records have come the list is empty, so the timeline is shown without digests
  // instead of waiting.
  const digests = digestsOf(config, useDemoRecords().data ?? []).map(({ id, at, line }) => ({
    id,
    at,
    content: (
      <RoomRow
        speaker={name}
        at={at}
        tile={<KvAvatar name={name} title={lead && `${name} — ${lead.role}`} />}
      >
        <p className="wrap-anywhere">{line}</p>
      </RoomRow>
    ),
  }));

  // usePanels needs a live turn, but here it stays at its initial value. The state initializer
  // makes one store per mount, not one per render.
  const [live] = useState(() => createStore(() => initialLiveTurn));
  // Only forms opened from the menu are wanted: no gate and no session are passed. A submitted
  // form's message becomes the draft, so it isn't sent from here.
  const { pendingPanel: form, ...forms } = usePanels({
    live,
    gatePanel: null,
    activeSessionId: null,
    isShown: () => false,
    onFormMessage: draft.setInput,
    // Gives the keyboard back to the composer once the form is gone.
    onFormClosed: () => composer.field.current?.focus(),
  });
  // Every id is offered to the form templates first, then looked up among the prepared requests.
  // Picking a form finds no request, which clears an earlier pick and returns an empty string.
  const onPick = (id: string) => {
    forms.openFormTemplate(id);
    queued.current = config.slashQueries.find((query) => query.id === id);
    return queued.current?.message ?? '';
  };
  /** Once the owner has changed the words, they are no longer the request that wants a review. */
  const sendRoomRequest = () => {
    const { message, reviewQuestion: question } = queued.current ?? {};
    // Spaces around the draft don't matter, any other edit does. A prepared request without a
    // question is sent without a review, even unchanged.
    const isAsPicked = question && draft.store.getState().content.trim() === message;
    sending.sendRoomRequest(undefined, isAsPicked ? { question, options: ['Approve draft'] } : undefined);
  };

  return (
    <div className="flex h-full min-w-0 flex-col gap-2 pt-1 pr-3 pb-4 pl-8">
      <RoomTimeline {...timeline} told={digests} />
      <ProgramStandingLine />
      {form && (
        <DynamicPanelHost
          key={form.inputId}
          panelType={form.panelType}
          props={form.props}
          onSubmit={forms.handlePanelSubmit}
          onCancel={forms.handlePanelCancel}
        />
      )}
      <RoomComposer
        {...composer}
        sending={{ ...sending, sendRoomRequest }}
        slash={{ items: [...config.slashQueries, ...listFormTemplates()], onPick }}
      />
    </div>
  );
}

/**
 * Built once when the module loads; names not listed here get a picture derived from the name.
 */
const KV_AVATARS = new Map([
  ['Marlow', serializeAvatar('beam', AVATAR_PALETTES[0].colors)],
  ['Ines', serializeAvatar('fringe', AVATAR_PALETTES[1].colors)],
  ['Corin', serializeAvatar('glasses', AVATAR_PALETTES[2].colors)],
  ['Bea', serializeAvatar('fringe', AVATAR_PALETTES[3].colors)],
]);

const KvAvatar = ({ name, title = name }: { name: string; title?: string }) => (
  <span title={title} className="flex">
    <AgentAvatar avatar={KV_AVATARS.get(name) ?? avatarFromSeed(name)} name={name} decorative />
  </span>
);

/**
 * Statuses that need no action. Any other, including a missing one, gets the "needs" tone.
 */
const SETTLED = new Set(['on_track', 'quoted', 'for_information', 'posted']);

/**
 * The room's key is the query input, so both halves share one cached answer.
 */
function useDemoRecords() {
  return api.programs.demoRecords.useQuery(useRoom().key);
}

/** The records that a demo room looks after. */
export function KvWall({ config, name }: { config: KvConfig; name: string }) {
  // An error is checked before the data, so a failed refetch replaces a list that was already on
  // screen until a retry succeeds.
  const { data, error, refetch } = useDemoRecords();
  // Names the payload field that holds the status, which differs by record type.
  const descriptor = DEMO_RECORD_TYPES[config.programId];
  if (error) return <ErrorState text={error.message} onRetry={() => void refetch()} />;
  if (!data) return <LoadingRows />;
  return (
    // eslint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by keyboard
    <ul
      aria-label={`Records of ${name}`}
      tabIndex={0}
      className="grid content-start gap-2 overflow-y-auto p-1"
    >
      {data.map(({ id, headline, payload }) => {
        // The payload is loosely typed: without a text there, the status is empty and the record
        // still gets its row.
        const status = textOf(payload[descriptor.statusKey]) ?? '';
        // The raw status picks the tone, while this readable form goes into the pill and the
        // detail line.
        const statusLabel = readableName(status);
        return (
          <li key={id} className="rounded-3 bg-sheet px-4 py-3 text-ui wrap-anywhere shadow-1">
            <div className="flex flex-wrap items-start justify-between gap-x-3 gap-y-1">
              <h2 className="font-medium">{headline}</h2>
              <Pill tone={SETTLED.has(status) ? 'done' : 'needs'}>{statusLabel}</Pill>
            </div>
            <p className="mt-0.5 text-small text-ink-2">{kvDetailLine(descriptor, payload, statusLabel)}</p>
            <p className="mt-1.5">{textOf(payload.summary)}</p>
          </li>
        );
      })}
    </ul>
  );
}
