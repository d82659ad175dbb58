/*
 * Draws the small square mark of an integration from the first source that has one: a brand logo
 * found by the integration's id, a line icon found by its name, then a letter. The two kinds of
 * icon need different handling. A logo is plain data and becomes an image with a data address,
 * while a line icon is a component and is created as an element.
 */
import atlassian from '@iconify-icons/logos/atlassian';
import brave from '@iconify-icons/logos/brave';
import google from '@iconify-icons/logos/google-icon';
import intercom from '@iconify-icons/logos/intercom-icon';
import linear from '@iconify-icons/logos/linear-icon';
import microsoft from '@iconify-icons/logos/microsoft-icon';
import monday from '@iconify-icons/logos/monday-icon';
import notion from '@iconify-icons/logos/notion-icon';
import paypal from '@iconify-icons/logos/paypal';
import postgres from '@iconify-icons/logos/postgresql';
import slack from '@iconify-icons/logos/slack-icon';
import square from '@iconify-icons/logos/square';
import {
  AppWindow,
  Brain,
  Calculator,
  ChartLine,
  CreditCard,
  Database,
  Folder,
  Globe,
  Landmark,
  Mail,
  Palette,
  Search,
  Server,
  type LucideIcon,
} from 'lucide-react';
import { createElement } from 'react';
import { cn } from '#renderer/ui/cn.ts';

/**
 * Keyed by integration id; the quoted keys are those that differ from the name of the import. An
 * id that is not here is no error and leads on to the named icon.
 */
const BRAND_ICONS = new Map(
  Object.entries({
    'google-workspace': google,
    'microsoft-365': microsoft,
    'brave-search': brave,
    atlassian,
    intercom,
    linear,
    monday,
    notion,
    paypal,
    postgres,
    slack,
    square,
  }),
);

/**
 * The names that can be given as `icon`. An unknown name falls back to the letter.
 */
const NAMED_ICONS = new Map<string, LucideIcon>([
  ['app-window', AppWindow],
  ['brain', Brain],
  ['calculator', Calculator],
  ['chart-line', ChartLine],
  ['credit-card', CreditCard],
  ['database', Database],
  ['folder', Folder],
  ['globe', Globe],
  ['landmark', Landmark],
  ['mail', Mail],
  ['palette', Palette],
  ['search', Search],
  ['server', Server],
]);

/**
 * The icon's body holds only what stands inside the svg element, so that is put around it. Iconify
 * takes 16 where an icon states no size. The encoding matters: a bare # in a colour would end the
 * address there and cut the image off.
 */
const toImage = ({ body, width = 16, height = 16 }: typeof slack) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`)}`;

interface IntegrationIconBoxProps {
  integrationId?: string;
  icon?: string | null;
  /**
   * Set in capitals by the style. Missing or empty, it becomes a question mark.
   */
  fallbackLetter?: string;
  iconSize?: number;
  className?: string;
}

/** Stands beside a name, so it says nothing to a screen reader. */
export function IntegrationIconBox({
  integrationId = '',
  icon,
  fallbackLetter,
  iconSize = 16,
  className,
}: IntegrationIconBoxProps) {
  // The logo wins: with the id 'slack' and the icon 'mail' both lookups succeed, and the Slack
  // logo is drawn.
  const brand = BRAND_ICONS.get(integrationId);
  const named = NAMED_ICONS.get(icon ?? '');
  const size = { width: iconSize, height: iconSize };
  return (
    <span
      aria-hidden
      className={cn(
        'grid size-8 shrink-0 place-items-center rounded-2 font-semibold uppercase',
        // White in the dark theme too: several marks are black.
        brand ? 'border border-line bg-[#fff]' : 'bg-accent-tint text-accent-ink',
        className,
      )}
    >
      {brand && <img alt="" src={toImage(brand)} style={size} />}
      {!brand && (named ? createElement(named, { style: size }) : fallbackLetter || '?')}
    </span>
  );
}
