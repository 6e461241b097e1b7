// What arrives, to tracks. A worker, because only workers have the web view's track generator.
import type { VideoRoad } from '../../contract';
import { COLOURS, halved, HEAD_SIZE, readHead } from './pictures';
import type { FromWorker, Order, ToWorker } from './worker-messages';

const DECODERS: Record<string, string | undefined> = { VP8: 'vp8', H264: 'avc1.42e028' };
const MOST_BEHIND = 30;
const KEY_FRAME_PAUSE_MS = 500;
/** The thread below counts what we haven't read yet; so seldom is it told. */
const READ_STEP = 1 << 20;

/** A new track is shown only after a moment, and a still picture may be the only one for long. */
const SHOWN_AFTER_MS = 500;

/** A page that answers later than this has too much to paint. */
const QUICK_MS = 50;
/** Without a graphics card a larger picture takes the page a quarter of a second. */
const MOST_PAINTED_PIXELS = 1920 * 1200;

const receivers = new Map<number, Receiver>();
const waiting: Order[] = [];
let socket: WebSocket | undefined;
let codecs: Record<number, string> = {};
let read = 0;
let pagePaints = false;

const tell = (message: FromWorker, transfer: Transferable[] = []) => self.postMessage(message, { transfer });
const complain = (error: unknown) => console.warn('[media]', error);

function order(wanted: Order): void {
  if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(wanted));
  else waiting.push(wanted);
}

let answered: () => void = () => {};
let asking: Promise<void> | undefined;

/** One thread paints all videos and serves all buttons. Where it falls behind, the buttons get most of its time. */
function pageIsFree(): Promise<void> {
  const ask = async () => {
    const asked = performance.now();
    const answer = new Promise<void>((resolve) => (answered = resolve));
    tell({ asks: true });
    await answer;
    const late = performance.now() - asked - QUICK_MS;
    if (late > 0) await new Promise((resolve) => setTimeout(resolve, 2 * late));
    asking = undefined;
  };
  return (asking ??= ask());
}

type Head = ReturnType<typeof readHead>;

/** Decodes what comes with one SSRC. */
class Receiver {
  private decoder?: VideoDecoder;
  private codec?: string;
  private form = '';
  private pixels?: Uint8Array<ArrayBuffer>;
  private behind = 0;
  private output?: WritableStreamDefaultWriter<VideoFrame>;
  private size = '';
  private shown = 0;
  private newest?: VideoFrame;
  private isShowing = false;
  private askedAt = -KEY_FRAME_PAUSE_MS;

  constructor(private ssrc: number) {}

  take(head: Head, data: ArrayBuffer): void {
    const codec = DECODERS[codecs[head.payloadType]];
    if (!codec) return;
    const body = new Uint8Array(data, HEAD_SIZE);
    const description = head.descriptionSize ? body.slice(0, head.descriptionSize) : undefined;
    // The parameter sets or, in a VP8 key frame, the size. The web view's decoder reads the next ones as the first.
    const form = head.key ? `${description ?? body.slice(6, 10)}` : this.form;
    const changed = this.codec !== codec || this.form !== form;
    // Another codec, a broken decoder or one that has fallen behind: it starts anew at a key frame.
    if (changed || this.decoder?.state !== 'configured' || this.behind > MOST_BEHIND) {
      this.stopDecoding();
      if (!head.key) return this.askForKeyFrame();
      this.decoder = new VideoDecoder({ output: (frame) => void this.showInTime(frame), error: complain });
      this.decoder.configure({ codec, description, optimizeForLatency: true });
      Object.assign(this, { codec, form, behind: 0 });
    }
    this.behind++;
    this.decoder!.decode(
      new EncodedVideoChunk({
        type: head.key ? 'key' : 'delta',
        timestamp: head.timestamp,
        data: body.subarray(head.descriptionSize),
      }),
    );
  }

  stopDecoding(): void {
    if (this.decoder?.state === 'configured') this.decoder.close();
  }

  private askForKeyFrame(): void {
    if (performance.now() - this.askedAt < KEY_FRAME_PAUSE_MS) return;
    this.askedAt = performance.now();
    order({ keyWanted: this.ssrc });
  }

  /** What the page has no time for gives way to what comes after it. */
  private async showInTime(frame: VideoFrame): Promise<void> {
    this.behind--;
    this.newest?.close();
    this.newest = frame;
    if (this.isShowing) return;
    this.isShowing = true;
    for (let next; (next = this.newest); await pageIsFree()) {
      this.newest = undefined;
      await this.show(next).catch(complain);
    }
    this.isShowing = false;
  }

  private async show(frame: VideoFrame): Promise<void> {
    const { width, height } = frame.visibleRect!;
    const isLarge = pagePaints && frame.format === 'I420' && width * height > MOST_PAINTED_PIXELS;
    const picture = isLarge || this.codec === 'vp8' ? await this.madeAnew(frame, isLarge) : frame;
    if (receivers.get(this.ssrc) !== this) return picture.close();
    this.shown++;
    const size = `${picture.displayWidth}x${picture.displayHeight}`;
    if (size !== this.size) {
      this.size = size;
      this.openOutput();
      this.repeatLater(picture.clone());
    }
    this.output!.write(picture).catch(complain); // a track that nobody shows any more may never take it
  }

  /**
   * The web view takes all pictures of a track for as large as the first, so other ones need a track of their own. The
   * page ends the old one.
   */
  private openOutput(): void {
    const { track, writable } = new VideoTrackGenerator();
    this.output = writable.getWriter();
    tell({ ssrc: this.ssrc, output: track }, [track as unknown as Transferable]);
  }

  private repeatLater(picture: VideoFrame): void {
    const { shown } = this;
    setTimeout(() => {
      if (shown === this.shown && receivers.get(this.ssrc) === this) this.output!.write(picture).catch(complain);
      else picture.close();
    }, SHOWN_AFTER_MS);
  }

  /** In its colours, and no larger than the page can paint. */
  private async madeAnew(frame: VideoFrame, isLarge: boolean): Promise<VideoFrame> {
    const { format, timestamp, visibleRect } = frame;
    const colorSpace = this.codec === 'vp8' ? COLOURS : frame.colorSpace.toJSON();
    const { width: codedWidth, height: codedHeight } = visibleRect!;
    const size = frame.allocationSize();
    if (this.pixels?.length !== size) this.pixels = new Uint8Array(size);
    const layout = await frame.copyTo(this.pixels).finally(() => frame.close());
    const anew = { format: format!, timestamp, colorSpace };
    if (!isLarge) return new VideoFrame(this.pixels, { ...anew, layout, codedWidth, codedHeight });
    const { pixels, ...half } = halved(this.pixels, layout, codedWidth, codedHeight);
    return new VideoFrame(pixels, { ...anew, ...half });
  }
}

function fromBelow({ data }: MessageEvent<string | ArrayBuffer>): void {
  if (typeof data === 'string') return tell(JSON.parse(data));
  read += data.byteLength;
  if (read >= READ_STEP) {
    order({ read });
    read = 0;
  }
  const head = readHead(data);
  receivers.get(head.ssrc)?.take(head, data);
}

function open({ address, paintsDirectly }: VideoRoad): void {
  pagePaints = paintsDirectly;
  socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  socket.onmessage = fromBelow;
  socket.onopen = () => waiting.splice(0).forEach(order);
  socket.onclose = () => tell({ state: 'failed', why: 'The video thread has closed the connection.' });
}

function close(): void {
  for (const receiver of receivers.values()) receiver.stopDecoding();
  if (socket) socket.onclose = null;
  socket?.close();
  self.close();
}

self.onmessage = ({ data }: MessageEvent<ToWorker>) => {
  if ('open' in data) open(data.open);
  if ('order' in data) order(data.order);
  if ('codecs' in data) codecs = data.codecs;
  if ('receive' in data && !receivers.has(data.receive)) receivers.set(data.receive, new Receiver(data.receive));
  if ('drop' in data) {
    receivers.get(data.drop)?.stopDecoding();
    receivers.delete(data.drop);
  }
  if ('answers' in data) answered();
  if ('close' in data) close();
};
