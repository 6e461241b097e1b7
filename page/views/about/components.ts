// What the program is built from. The back end tells the versions of its libraries, the page's manifest those of its own.
import { dependencies } from '../../../package.json';

export const GROUPS = ['runtime', 'audio', 'network', 'crypto', 'media', 'foundation', 'windows', 'ui'] as const;

export interface Component {
  name: string;
  group: (typeof GROUPS)[number];
  holder: string;
  license: string;
  url: string;
  /** As the back end or the page's manifest calls it. */
  package: string;
}

type Row = [name: string, holder: string, license: string, url: string, package_: string];

const rows = (group: Component['group'], table: Row[]): Component[] =>
  table.map(([name, holder, license, url, id]) => ({ name, group, holder, license, url, package: id }));

export const COMPONENTS: Component[] = [
  ...rows('runtime', [
    ['WebKitGTK', 'Apple Inc. and others', 'LGPL-2.1, BSD-2-Clause', 'https://webkitgtk.org', 'webkit2gtk-4.1'],
    ['GTK', 'The GTK Team', 'LGPL-2.1', 'https://gtk.org', 'gtk+-3.0'],
    ['GLib', 'The GNOME Project', 'LGPL-2.1', 'https://gitlab.gnome.org/GNOME/glib', 'glib-2.0'],
    ['libportal', 'Matthias Clasen and others', 'LGPL-3.0', 'https://github.com/flatpak/libportal', 'libportal'],
  ]),
  ...rows('audio', [
    ['Opus', 'Xiph.Org, Skype Limited and others', 'BSD-3-Clause', 'https://opus-codec.org', 'opus'],
    ['ALSA library', 'The ALSA Project', 'LGPL-2.1', 'https://alsa-project.org', 'alsa'],
    ['PulseAudio client library', 'The PulseAudio authors', 'LGPL-2.1', 'https://www.pulseaudio.org', 'libpulse'],
    ['OpusScript', 'abalabahaha', 'MIT, BSD-3-Clause', 'https://github.com/abalabahaha/opusscript', 'opusscript'],
    [
      'WebRTC audio processing',
      'The WebRTC project authors',
      'BSD-3-Clause',
      'https://www.freedesktop.org/software/pulseaudio/webrtc-audio-processing/',
      'webrtc-audio-processing',
    ],
    [
      'RNNoise',
      'Mozilla, Jean-Marc Valin and others',
      'BSD-3-Clause',
      'https://github.com/xiph/rnnoise',
      '@echogarden/rnnoise-wasm',
    ],
  ]),
  ...rows('network', [
    ['libsoup', 'The GNOME Project', 'LGPL-2.0', 'https://libsoup.gnome.org', 'libsoup-3.0'],
    ['libnice', 'Collabora, Nokia and others', 'LGPL-2.1, MPL-1.1', 'https://libnice.freedesktop.org', 'nice'],
  ]),
  ...rows('crypto', [
    ['Botan', 'The Botan Authors', 'BSD-2-Clause', 'https://botan.randombit.net', 'botan-2'],
    ['libsodium', 'Frank Denis', 'ISC', 'https://libsodium.org', 'libsodium'],
  ]),
  ...rows('media', [
    ['GStreamer', 'The GStreamer Project', 'LGPL-2.1', 'https://gstreamer.freedesktop.org', 'gstreamer-video-1.0'],
    ['PipeWire client library', 'Wim Taymans and others', 'MIT', 'https://pipewire.org', 'libpipewire-0.3'],
    ['GdkPixbuf', 'The GNOME Project', 'LGPL-2.1', 'https://gitlab.gnome.org/GNOME/gdk-pixbuf', 'gdk-pixbuf-2.0'],
    ['librsvg', 'The GNOME Project', 'LGPL-2.1', 'https://gitlab.gnome.org/GNOME/librsvg', 'librsvg-2.0'],
    ['libjpeg-turbo', 'The libjpeg-turbo Project', 'IJG, BSD-3-Clause', 'https://libjpeg-turbo.org', 'libjpeg'],
    ['libwebp', 'Google', 'BSD-3-Clause', 'https://developers.google.com/speed/webp', 'libwebp'],
    ['libyuv', 'The LibYuv Project Authors', 'BSD-3-Clause', 'https://chromium.googlesource.com/libyuv/libyuv', 'yuv'],
    [
      'MediaPipe and its selfie segmentation model',
      'The MediaPipe Authors',
      'Apache-2.0',
      'https://ai.google.dev/edge/mediapipe',
      '@mediapipe/tasks-vision',
    ],
    ['sdp-transform', 'Eirik Albrigtsen', 'MIT', 'https://github.com/clux/sdp-transform', 'sdp-transform'],
    ['libarchive', 'Tim Kientzle and others', 'BSD-2-Clause', 'https://libarchive.org', 'libarchive'],
  ]),
  ...rows('foundation', [
    ['{fmt}', 'Victor Zverovich', 'MIT', 'https://fmt.dev', 'fmt'],
    ['JSON for Modern C++', 'Niels Lohmann', 'MIT', 'https://json.nlohmann.me', 'nlohmann_json'],
    ['PCRE2', 'University of Cambridge', 'BSD-3-Clause', 'https://www.pcre.org', 'libpcre2-8'],
    ['LevelDB', 'The LevelDB Authors', 'BSD-3-Clause', 'https://github.com/google/leveldb', 'leveldb'],
    ['SQLite', 'The SQLite authors', 'Public domain', 'https://sqlite.org', 'sqlite3'],
  ]),
  ...rows('ui', [
    ['React', 'Meta Platforms, Inc.', 'MIT', 'https://react.dev', 'react'],
    ['Zustand', 'Paul Henschel', 'MIT', 'https://zustand.docs.pmnd.rs', 'zustand'],
    ['Zod', 'Colin McDonnell', 'MIT', 'https://zod.dev', 'zod'],
    ['highlight.js', 'Ivan Sagalaev', 'BSD-3-Clause', 'https://highlightjs.org', 'highlight.js'],
    ['Emoji Mart', 'Missive', 'MIT', 'https://github.com/missive/emoji-mart', 'emoji-mart'],
    ['flag-icons', 'Panayiotis Lipiridis', 'MIT', 'https://flagicons.lipis.dev', 'flag-icons'],
    ['Bootstrap Icons', 'The Bootstrap Authors', 'MIT', 'https://icons.getbootstrap.com', 'bootstrap-icons'],
  ]),
];

export type Packages = Record<string, string[]>;

const ofPage: Record<string, string> = dependencies;

export const versionOf = ({ package: id }: Component, packages: Packages = {}): string | undefined =>
  Object.hasOwn(ofPage, id) ? ofPage[id].replace(/^[\^~>=< ]+/, '') : packages[id]?.at(-1);
