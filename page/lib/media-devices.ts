declare global {
  interface Window {
    /** Where the program's part of the web view's process is loaded: src/desktop/gtk/web_process/main.cpp. */
    yornKeepWatchingDevices?(): void;
  }
}

/** The web view's `navigator.mediaDevices`, whose process would crash without this when devices come and go. */
export function mediaDevices(): MediaDevices | undefined {
  if (window.yornKeepWatchingDevices) {
    document.createElement('video').canPlayType('video/webm'); // starts the media framework
    window.yornKeepWatchingDevices();
  }
  return navigator.mediaDevices;
}
