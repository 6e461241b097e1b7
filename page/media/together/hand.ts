// The video service's page keeps its events to itself. But the web view tells the page around it, for some seconds, that
// somebody has clicked or typed there, or has pressed one of the keyboard's media keys.

/** As long as the web view says so. */
const ACTIVE_MS = 5000;

export class Hand {
  private readonly view: Window;
  private besideAt = -Infinity;

  constructor(private frame: HTMLIFrameElement) {
    this.view = frame.ownerDocument.defaultView!;
    for (const type of ['mousedown', 'keydown']) this.view.addEventListener(type, this.noteBeside, true);
  }

  close(): void {
    for (const type of ['mousedown', 'keydown']) this.view.removeEventListener(type, this.noteBeside, true);
  }

  /** Whether the user has just done something in the frame; what they do beside it doesn't count. */
  acts(): boolean {
    if (!this.view.navigator.userActivation?.isActive) return false;
    const isInFrame = this.frame.ownerDocument.activeElement === this.frame;
    return isInFrame || performance.now() - this.besideAt > ACTIVE_MS;
  }

  private noteBeside = (): void => void (this.besideAt = performance.now());
}
