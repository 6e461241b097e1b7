import { orvaneInvoke } from '../../bridge';
import type { VideoRoad, Visit } from '../../contract';

/** The way to the program's video thread, which is started when it is first asked for. */
export function openRoad(at: Visit): Promise<VideoRoad> {
  return orvaneInvoke('media:open-road', at);
}
