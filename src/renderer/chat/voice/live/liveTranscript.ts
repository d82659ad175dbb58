import { isRecord } from '#shared/isRecord.ts';

interface TranscriptItem {
  id: string;
  text: string;
  done: boolean;
}

/** What a speech service has made out so far. */
interface LiveTranscriptState {
  /** In order of first appearance. */
  items: TranscriptItem[];
  /** Ids of the items whose sound is complete. */
  committed: string[];
  error: string | null;
}

export const EMPTY_LIVE_TRANSCRIPT: LiveTranscriptState = { items: [], committed: [], error: null };

/** Sent when there was nothing to write down, which is no fault. */
const EMPTY_COMMIT = 'input_audio_buffer_commit_empty';

export type LiveEvent = Record<string, unknown>;

export const isEmptyCommit = ({ error }: LiveEvent): boolean =>
  isRecord(error) && error.code === EMPTY_COMMIT;

/** Takes one message of the service into account. */
export function reduceLiveTranscript(state: LiveTranscriptState, event: LiveEvent): LiveTranscriptState {
  const id = typeof event.item_id === 'string' ? event.item_id : undefined;
  switch (event.type) {
    case 'input_audio_buffer.committed':
      return id === undefined || state.committed.includes(id)
        ? state
        : { ...state, committed: [...state.committed, id] };
    case 'conversation.item.input_audio_transcription.delta': {
      const { delta } = event;
      if (id === undefined || typeof delta !== 'string') return state;
      return withItem(state, id, (item) => (item.done ? item : { ...item, text: item.text + delta }));
    }
    case 'conversation.item.input_audio_transcription.completed': {
      const text = typeof event.transcript === 'string' ? event.transcript : '';
      return id === undefined ? state : withItem(state, id, () => ({ id, text, done: true }));
    }
    case 'conversation.item.input_audio_transcription.failed':
    case 'error': {
      if (isEmptyCommit(event)) return state;
      const message = isRecord(event.error) ? event.error.message : undefined;
      return { ...state, error: typeof message === 'string' ? message : 'Live transcription failed.' };
    }
    default:
      return state;
  }
}

function withItem(
  state: LiveTranscriptState,
  id: string,
  change: (item: TranscriptItem) => TranscriptItem,
): LiveTranscriptState {
  const at = state.items.findIndex((item) => item.id === id);
  const known = state.items[at];
  if (!known) return { ...state, items: [...state.items, change({ id, text: '', done: false })] };
  const changed = change(known);
  return changed === known ? state : { ...state, items: state.items.with(at, changed) };
}

/** All that was said, as one text. */
export const liveTranscriptText = ({ items }: LiveTranscriptState): string =>
  items
    .map(({ text }) => text.trim())
    .filter(Boolean)
    .join(' ');

/** Whether everything that is complete has been written down to its end. */
export const isLiveTranscriptSettled = ({ items, committed }: LiveTranscriptState): boolean =>
  committed.every((id) => items.some((item) => item.id === id && item.done));
