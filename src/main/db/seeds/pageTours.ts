import { PAGE_TOUR_IDS, PAGE_TOURS_GRANDFATHERED_KEY, pageTourSettingKey } from '#shared/pageTours.ts';
import { getAppSetting, insertAppSettingOnce, setAppSetting } from '../settings/appSettings.ts';

export function markAllPageToursSeen(): void {
  for (const id of PAGE_TOUR_IDS) setAppSetting(pageTourSettingKey(id), 'true');
}

/** Spares owners who know the application the tours that came later. Done once for an installation. */
export function grandfatherPageTours(): void {
  if (getAppSetting(PAGE_TOURS_GRANDFATHERED_KEY) !== null) return;
  if (getAppSetting('hasSeenFirstLaunch') !== null) markAllPageToursSeen();
  insertAppSettingOnce(PAGE_TOURS_GRANDFATHERED_KEY, 'true');
}
