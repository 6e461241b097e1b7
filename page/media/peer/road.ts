import { orvaneInvoke } from '../../bridge';
import type { VideoRoad } from '../../contract';

/** The way to the program's video thread, which is started when it is first asked for. */
export function openRoad(connectionId?: string): Promise<VideoRoad> {
  return orvaneInvoke('media:open-road', { connectionId });
}
