/*
 * Drives voice input in a rendered window, with a fake socket for the speech service and a
 * generated tone for the microphone. Each test opens a composer or a real chat input with canned
 * procedure answers, presses the button by its visible name and checks the message field. Live
 * tests take the socket from Service.last once the button reads "Stop recording", because it has
 * been created by then, and play the service's events by hand.
 */
import { useRef, useState, type ReactNode } from 'react';
import { beforeEach, expect, it, vi } from 'vitest';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { ChatInput } from '../composer/ChatInput.tsx';
import { useChatSessionContext } from '../session/chatSessionContext.ts';
import { ChatSessionProvider } from '../session/ChatSessionProvider.tsx';
import { VoiceInput } from './VoiceInput.tsx';

/** Stands in for the speech service's end of the connection. */
class Service extends EventTarget {
  /**
   * The global WebSocket is replaced by this class, so the code under test reads these constants
   * from here. Without them its comparisons with readyState would match nothing and every piece of
   * sound would be dropped.
   */
  static readonly CONNECTING = 0;
  static readonly OPEN = 1;
  /**
   * The newest connection, set by the constructor. A second recording in the same test replaces
   * it.
   */
  static last: Service;
  /**
   * Starts as connecting, so what is sent before accept waits in the caller's queue.
   */
  readyState = 0;
  readonly sent: { type: string; audio?: string }[] = [];
  readonly protocols: string[];

  constructor(_address: string, protocols: string[]) {
    super();
    this.protocols = protocols;
    Service.last = this;
  }
  send(message: string) {
    // Parsed at once, so that tests compare objects and not JSON text.
    this.sent.push(JSON.parse(message));
  }
  close() {
    // 3 is the closed state of a real socket. No close event follows, so a test that needs one
    // dispatches it itself.
    this.readyState = 3;
  }
  accept() {
    // The state changes before the event, as on a real socket, so later pieces are sent directly
    // and don't join a queue that has already been emptied.
    this.readyState = 1;
    this.dispatchEvent(new Event('open'));
  }
  say(message: object) {
    // Listeners run before this returns, so the event has been handled by the next line of a test.
    this.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(message) }));
  }
}

/**
 * The gain of the tone, read when a microphone is opened. A sine at 0.5 has an RMS of about 0.35,
 * far above the silence limit of 0.01, while 0 falls below it.
 */
const sound = { volume: 0.5 };
beforeEach(() => {
  sound.volume = 0.5;
  const microphones: AudioContext[] = [];
  vi.stubGlobal('WebSocket', Service);
  // The destination node yields a real MediaStream, so capture, metering and MediaRecorder run for
  // real on a known sound.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    const context = new AudioContext();
    microphones.push(context);
    const tone = context.createOscillator();
    const volume = context.createGain();
    volume.gain.value = sound.volume;
    const microphone = context.createMediaStreamDestination();
    tone.connect(volume).connect(microphone);
    tone.start();
    return microphone.stream;
  });
  // Vitest runs a function returned from beforeEach as the cleanup after each test.
  return async () => {
    // They would play on for as long as the page is open, in the tests that follow.
    await Promise.all(microphones.map((context) => context.close()));
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  };
});

function Composer() {
  const [text, setText] = useState('Dear Ines,');
  const field = useRef<HTMLTextAreaElement>(null);
  // Written together with the state but readable at once, so getText answers the newest text even
  // before React has rendered it.
  const latest = useRef(text);
  const write = (next: string) => {
    latest.current = next;
    setText(next);
  };
  return (
    <form className="relative">
      <textarea
        ref={field}
        aria-label="Message"
        value={text}
        onChange={(event) => write(event.target.value)}
      />
      <VoiceInput textareaRef={field} value={text} getText={() => latest.current} onChange={write} />
    </form>
  );
}

/**
 * Answers given here override the defaults, which grant the microphone and a live session. Without
 * a chat the small Composer is shown. The message field of a given chat is looked up as a
 * combobox, the plain one as a textbox.
 */
async function open(answers: Record<string, (input: unknown) => unknown> = {}, chat?: ReactNode) {
  const window = await renderInWindow(chat ?? <Composer />, {
    answers: {
      'voice.ensureMicAccess': () => ({ granted: true, status: 'granted' }),
      'voice.createLiveSession': () => ({
        mode: 'live',
        clientSecret: 'short',
        session: { type: 'transcription' },
      }),
      ...answers,
    },
  });
  const press = (name: string) => window.screen.getByRole('button', { name }).click();
  return {
    ...window,
    press,
    text: window.screen.getByRole(chat ? 'combobox' : 'textbox', { name: 'Message' }),
  };
}

/**
 * Both events carry the same item, so the completed text takes the place of the partial one and is
 * not added to it.
 */
const delta = { type: 'conversation.item.input_audio_transcription.delta', item_id: 'a' };
const completed = { type: 'conversation.item.input_audio_transcription.completed', item_id: 'a' };

it('writes speech down while it is spoken, to its last word', async () => {
  const { press, text, screen } = await open();
  await press('Voice input');
  await expect.element(screen.getByRole('button', { name: 'Stop recording' })).toBeVisible();
  const service = Service.last;
  expect(service.protocols).toEqual(['realtime', 'openai-insecure-api-key.short']);
  // The socket is still connecting here, so the sound of these 200 ms has to be queued and not
  // lost.
  await new Promise((resolve) => setTimeout(resolve, 200));
  service.accept();
  // More than two messages means the session update and at least two pieces of sound.
  await vi.waitFor(() => expect(service.sent.length).toBeGreaterThan(2));
  // The session settings must go out first, although sound was captured before the connection
  // opened.
  expect(service.sent[0]).toEqual({ type: 'session.update', session: { type: 'transcription' } });
  // 1000 characters of base64 hold 750 bytes, or 375 samples of 16 bits, so an empty piece would
  // not pass.
  expect(service.sent[1]).toEqual({
    type: 'input_audio_buffer.append',
    audio: expect.stringMatching(/.{1000}/),
  });

  service.say({ ...delta, delta: 'thank you for' });
  await expect.element(text).toHaveValue('Dear Ines, thank you for');
  // The field's own letters are transparent while a preview is shown, and visible again once the
  // text is final.
  expect(getComputedStyle(text.element()).color).toBe('rgba(0, 0, 0, 0)');

  await press('Stop recording');
  // Capture ends before the commit is sent, so no sound may follow it.
  expect(service.sent.at(-1)).toEqual({ type: 'input_audio_buffer.commit' });
  // Neither of these two events completes any text, so the button must go on showing that it
  // transcribes. Only the completed transcript below ends the wait.
  service.say({ type: 'input_audio_buffer.speech_stopped' });
  service.say({ type: 'input_audio_buffer.committed', item_id: 'a' });
  await expect.element(screen.getByRole('button', { name: 'Transcribing…' })).toBeVisible();
  service.say({ ...completed, transcript: 'Thank you for the order.' });
  await expect.element(screen.getByRole('button', { name: 'Voice input' })).toBeVisible();
  await expect.element(text).toHaveValue('Dear Ines, Thank you for the order.');
  expect(getComputedStyle(text.element()).color).not.toBe('rgba(0, 0, 0, 0)');
});

it('keeps what was said when the service goes away, and says so', async () => {
  const { press, text, screen } = await open();
  await press('Voice input');
  await expect.element(screen.getByRole('button', { name: 'Stop recording' })).toBeVisible();
  Service.last.accept();
  Service.last.say({ ...delta, delta: 'thank you' });
  // Comes before the owner has stopped, so it counts as a lost connection. The words already
  // written stay in the field.
  Service.last.dispatchEvent(new Event('close'));
  await expect.element(screen.getByText('Lost the connection to live transcription.')).toBeVisible();
  await expect.element(screen.getByRole('button', { name: 'Voice input' })).toBeVisible();
  await expect.element(text).toHaveValue('Dear Ines, thank you');
});

it('sends a whole recording where there is no live service, unless nobody spoke', async () => {
  const { press, text, screen, main } = await open({
    'voice.createLiveSession': () => ({ mode: 'batch' }),
    'voice.transcribeAudio': () => ({ transcript: 'thank you' }),
  });
  const record = async () => {
    await press('Voice input');
    await expect.element(screen.getByRole('button', { name: 'Stop recording' })).toBeVisible();
    // Typed while the recording runs. The transcript has to land after this text, not after the
    // one that stood there at the start.
    await text.fill('Dear Ines, typed meanwhile:');
    await new Promise((resolve) => setTimeout(resolve, 300));
    await press('Stop recording');
  };
  await record();
  await expect.element(text).toHaveValue('Dear Ines, typed meanwhile: thank you');
  const sent = () => main.calls.filter(({ path }) => path === 'voice.transcribeAudio');
  // Exactly one request, with at least 100 characters of base64 and optional padding.
  expect(sent()).toEqual([
    {
      path: 'voice.transcribeAudio',
      input: {
        audioBase64: expect.stringMatching(/^[\w+/]{100,}=*$/),
        mimeType: expect.stringContaining('audio/'),
        durationMs: expect.any(Number),
      },
    },
  ]);

  // Takes effect with the next microphone that is opened, which makes the second recording silent.
  sound.volume = 0;
  await record();
  await expect.element(screen.getByText(/^Nothing was heard/)).toBeVisible();
  // Still the one call from before: the silent recording never reached transcription.
  expect(sent()).toHaveLength(1);
});

it('puts what was said into the chat that was open then, after what was typed there since', async () => {
  // Holds the transcript back until the test has moved between the chats.
  const written = Promise.withResolvers();
  const Chat = () => <ChatInput chat={useChatSessionContext()} />;
  const show = (activeChatSessionId: string) => useUIStore.setState({ activeChatSessionId });
  show('s1');
  const { press, text, main } = await open(
    {
      'settings.getApiKeyStatus': () => ({ anthropic: true }),
      'auth.getStatus': () => ({ user: null }),
      'voice.createLiveSession': () => ({ mode: 'batch' }),
      'voice.transcribeAudio': () => written.promise,
    },
    <ChatSessionProvider>
      <Chat />
    </ChatSessionProvider>,
  );
  await text.fill('Dear Ines,');
  await press('Voice input');
  await new Promise((resolve) => setTimeout(resolve, 300));
  await press('Stop recording');
  // The request must be under way before the chat changes, or this would test leaving during a
  // recording instead.
  await vi.waitFor(() => expect(main.calls.map(({ path }) => path)).toContain('voice.transcribeAudio'));
  show('s2');
  await text.fill('Another letter');
  show('s1');
  await text.fill('Dear Ines, I am late:');
  // The transcript arrives while the other chat is open, and after the text of the first has been
  // changed once more.
  show('s2');
  written.resolve({ transcript: 'thank you' });
  // The field already holds the expected value, so the check below would pass at once. The pause
  // gives a misplaced write time to show.
  await new Promise((resolve) => setTimeout(resolve, 100));
  await expect.element(text).toHaveValue('Another letter');
  show('s1');
  await expect.element(text).toHaveValue('Dear Ines, I am late: thank you');
});

// Each row holds the case for the title, the procedure whose answer is replaced, that answer and
// the message to expect.
it.each([
  [
    'the microphone may not be used',
    'ensureMicAccess',
    { granted: false, status: 'denied' },
    /privacy settings/,
  ],
  [
    'nobody could write down what is recorded',
    'createLiveSession',
    { mode: 'batch', refusal: 'It needs a key.' },
    /needs a key/,
  ],
])('says what to do when %s, before anything is said', async (_case, procedure, answer, shown) => {
  const { press, screen } = await open({ [`voice.${procedure}`]: () => answer });
  await press('Voice input');
  await expect.element(screen.getByText(shown)).toBeVisible();
  // A failed start must lead back to idle, so that the owner can try again.
  await expect.element(screen.getByRole('button', { name: 'Voice input' })).toBeEnabled();
});

it('goes on recording when the message that begins a chat is sent', async () => {
  // No active session means a new chat, which gets its id only when the first message is sent.
  useUIStore.setState({ activeChatSessionId: null });
  const Chat = () => <ChatInput chat={useChatSessionContext()} />;
  const { press, text, screen } = await open(
    {
      'settings.getApiKeyStatus': () => ({ anthropic: true }),
      'auth.getStatus': () => ({ user: null }),
      'chat.createSession': () => ({ id: 's9', title: 'New Chat', incognito: false }),
      'chat.sendMessage': () => ({ userMessageId: 'm1', queued: false }),
    },
    <ChatSessionProvider>
      <Chat />
    </ChatSessionProvider>,
  );
  await press('Voice input');
  await expect.element(screen.getByRole('button', { name: 'Stop recording' })).toBeVisible();
  await text.fill('Order vinyl');
  await press('Send');
  // Sending turned the new chat into s9. The recording began under no id and has to survive that
  // change.
  await vi.waitFor(() => expect(useUIStore.getState().activeChatSessionId).toBe('s9'));
  await expect.element(text).toHaveValue('');
  // Still the connection from before the message was sent. Its words now go into the emptied
  // field.
  Service.last.accept();
  Service.last.say({ ...delta, delta: 'and paint' });
  await expect.element(text).toHaveValue('and paint');

  // What is said in the next new chat does not follow the owner into this one.
  useUIStore.setState({ activeChatSessionId: null });
  await press('Voice input');
  await expect.element(screen.getByRole('button', { name: 'Stop recording' })).toBeVisible();
  // The id changes from null to s9 as before, but this time no message was sent. The owner has
  // moved to another chat, so the recording must end.
  useUIStore.setState({ activeChatSessionId: 's9' });
  await expect.element(screen.getByRole('button', { name: 'Voice input' })).toBeVisible();
});
