import { calendarTools } from './calendar/calendarTools.ts';
import { driveTools } from './drive/driveTools.ts';
import { channelTools } from './fixedQueries/channelTools.ts';
import { inboxTools } from './fixedQueries/inboxTools.ts';
import { pilotTools } from './fixedQueries/pilotTools.ts';
import { readingTools } from './gmail/readingTools.ts';
import { unsubscribeTool } from './gmail/unsubscribeTool.ts';
import { writingTools } from './gmail/writingTools.ts';
import { writtenSinceTool } from './gmail/writtenSinceTool.ts';

/** The first one that reads mail serves whoever takes any such tool. */
export const googleTools = [
  ...readingTools,
  ...writingTools,
  unsubscribeTool,
  ...calendarTools,
  ...driveTools,
  ...pilotTools,
  ...channelTools,
  ...inboxTools,
  writtenSinceTool,
];
