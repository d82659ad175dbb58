import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { WINDOW_CLASS } from '../desktop/windowClass.ts';

type Settings = Record<string, unknown>;

/** By their paths in the browser's own file. They hold for Tavrin's profile and for no other. */
const profileSettings: Settings = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  'profile.password_manager_leak_detection': false,
  'autofill.profile_enabled': false,
  'autofill.credit_card_enabled': false,
  'payments.can_make_payment_enabled': false,
  'signin.allowed': false,
  'signin.allowed_on_next_startup': false,
  'translate.enabled': false,
  'safebrowsing.enabled': false,
  'search.suggest_enabled': false,
  'alternate_error_pages.enabled': false,
  // No content policy governs WebRTC, so a previewed page could send with it. Over TCP no host resolves.
  'webrtc.ip_handling_policy': 'disable_non_proxied_udp',
  // Never.
  'net.network_prediction_options': 2,
  // Its dictionaries come from the browser's maker, and its corrections stand only in the browser's menu.
  'browser.enable_spellchecking': false,
  'spellcheck.dictionaries': [],
  'spellcheck.dictionary': '',
};

/**
 * Where a window stands that the owner has not placed yet; from then on the browser keeps its place. It fits it to a
 * smaller screen.
 */
const FIRST_PLACE = { left: 0, top: 0, right: 1400, bottom: 900, maximized: false };
const PLACE = ['browser', 'app_window_placement', `_${WINDOW_CLASS}`];

/** The stores of passwords and of what was typed into forms, with their journals. */
const TYPED_TEXTS = /^(Login Data|Web Data|Account Web Data)/;

/**
 * Switches off what the browser would offer by itself, and clears what it has kept while it did. At once,
 * because the browser should start before the rest of Tavrin loads.
 */
export function prepareProfile(profileDir: string): void {
  const folder = join(profileDir, 'Default');
  const file = join(folder, 'Preferences');
  const settings = missingSettings(file);
  if (settings === null) return;

  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // First, so that a start that is cut short here is followed by one that clears again.
  for (const name of readdirSync(folder)) {
    if (TYPED_TEXTS.test(name)) rmSync(join(folder, name), { force: true, recursive: true });
  }
  writeFileSync(`${file}.new`, settings, { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

/** Whether a browser may run on the profile as it is. */
export const isPrepared = (profileDir: string): boolean =>
  missingSettings(join(profileDir, 'Default', 'Preferences')) === null;

/** All of the browser's settings as they should be; null where they are. */
function missingSettings(file: string): string | null {
  const settings = readSettings(file);
  const before = JSON.stringify(settings);
  for (const [path, value] of Object.entries(profileSettings)) setAt(settings, path.split('.'), value);
  if (!isSettings(PLACE.reduce(memberOf, settings))) setAt(settings, PLACE, FIRST_PLACE);
  const after = JSON.stringify(settings);
  return after === before ? null : after;
}

const isSettings = (value: unknown): value is Settings =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const memberOf = (settings: unknown, name: string): unknown =>
  isSettings(settings) ? settings[name] : undefined;

/** The browser, too, begins anew where its file is missing or damaged. */
function readSettings(file: string): Settings {
  try {
    const settings: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isSettings(settings) ? settings : {};
  } catch {
    return {};
  }
}

function setAt(settings: Settings, [name = '', ...rest]: string[], value: unknown): void {
  if (rest.length === 0) {
    settings[name] = value;
    return;
  }
  const inner = settings[name];
  setAt((settings[name] = isSettings(inner) ? inner : {}), rest, value);
}
