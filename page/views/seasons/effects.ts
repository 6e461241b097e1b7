import { clamp } from '../../lib/numbers';
import type { Season } from './seasons';

export interface Scene {
  pen: CanvasRenderingContext2D;
  width: number;
  height: number;
  light: boolean;
}

/** Moves on by `step` seconds and draws. */
export type Effect = (step: number) => void;

const between = (least: number, most: number) => least + Math.random() * (most - least);
const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index));
const density = ({ width, height }: Scene) => (width * height) / (1280 * 720);
const TURN = 2 * Math.PI;

function snow(scene: Scene): Effect {
  const flakes = times(Math.round(38 * density(scene)), () => ({
    x: between(0, scene.width),
    y: between(0, scene.height),
    radius: between(0.8, 2.3),
    speed: between(12, 30),
    sway: between(6, 16),
    phase: between(0, TURN),
    opacity: between(0.25, 0.6),
  }));
  return (step) => {
    const { pen, light } = scene;
    pen.fillStyle = light ? 'rgb(120,140,170)' : 'rgb(235,242,255)';
    for (const flake of flakes) {
      flake.y += flake.speed * step;
      flake.phase += 0.8 * step;
      if (flake.y > scene.height + 6) Object.assign(flake, { x: between(0, scene.width), y: -between(4, 20) });
      pen.globalAlpha = flake.opacity * (light ? 0.8 : 1);
      pen.beginPath();
      pen.arc(flake.x + Math.sin(flake.phase) * flake.sway, flake.y, flake.radius, 0, TURN);
      pen.fill();
    }
  };
}

const SPARK_COLOURS = ['255,214,120', '255,150,170', '140,220,255', '200,170,255', '255,255,255'];

function burst({ width, height }: Scene) {
  const [x, y] = [between(0.12, 0.88) * width, between(0.1, 0.42) * height];
  const colour = `rgb(${SPARK_COLOURS[Math.floor(between(0, SPARK_COLOURS.length))]})`;
  const count = Math.floor(between(22, 32));
  return times(count, (index) => {
    const [angle, speed, life] = [(index / count) * TURN + between(-0.08, 0.08), between(38, 78), between(1.1, 1.7)];
    return { x, y, colour, across: Math.cos(angle) * speed, down: Math.sin(angle) * speed, life, left: life };
  });
}

function fireworks(scene: Scene): Effect {
  let sparks: ReturnType<typeof burst> = [];
  let wait = between(1.5, 3.5);
  return (step) => {
    const { pen } = scene;
    if ((wait -= step) <= 0) {
      sparks.push(...burst(scene));
      wait = between(3.5, 7.5);
    }
    sparks = sparks.filter((spark) => (spark.left -= step) > 0);
    pen.lineWidth = 1.3;
    for (const spark of sparks) {
      spark.across *= 1 - 1.2 * step;
      spark.down = spark.down * (1 - 1.2 * step) + 28 * step;
      pen.strokeStyle = spark.colour;
      pen.globalAlpha = (0.55 * spark.left) / spark.life;
      pen.beginPath();
      pen.moveTo(spark.x - 0.05 * spark.across, spark.y - 0.05 * spark.down);
      pen.lineTo((spark.x += spark.across * step), (spark.y += spark.down * step));
      pen.stroke();
    }
  };
}

const PUMPKIN = [
  ['#4d7c2a', 'M72 44l4-26 16 4-4 22z'],
  ['#e8741a', 'M80 42C30 26 8 66 12 96s34 54 68 44c34 10 64-14 68-44s-18-70-68-54z'],
  ['#f58f2e', 'M80 42C44 46 44 136 80 140c36-4 36-94 0-98z'],
  ['#ffe9a0', 'M40 86l14-22 14 22zM92 86l14-22 14 22zM38 102l22 6 8 8 12-6 12 6 8-8 22-6c-14 34-70 34-84 0z'],
];

function lanterns(scene: Scene): Effect {
  const picture = Object.assign(document.createElement('canvas'), { width: 160, height: 160 });
  const brush = picture.getContext('2d')!;
  for (const [colour, shape] of PUMPKIN) {
    brush.fillStyle = colour;
    brush.fill(new Path2D(shape));
  }
  const all = times(clamp(Math.round(5 * density(scene)), 3, 6), () => ({
    x: between(0, scene.width),
    y: between(0, scene.height),
    speed: between(6, 12),
    side: 1.6 * between(13, 20),
    opacity: between(0.42, 0.58),
    phase: between(0, TURN),
  }));
  return (step) => {
    const { pen } = scene;
    for (const lantern of all) {
      lantern.y -= lantern.speed * step;
      lantern.phase += 0.7 * step;
      if (lantern.y < -40) Object.assign(lantern, { x: between(0, scene.width), y: scene.height + between(20, 60) });
      pen.save();
      pen.globalAlpha = scene.light ? Math.min(0.85, 1.3 * lantern.opacity) : lantern.opacity;
      pen.translate(lantern.x + Math.sin(0.6 * lantern.phase) * 10, lantern.y);
      pen.rotate(Math.sin(lantern.phase) * 0.18);
      pen.drawImage(picture, -lantern.side / 2, -lantern.side / 2, lantern.side, lantern.side);
      pen.restore();
    }
  };
}

function newBat({ width, height }: Scene) {
  const fromLeft = Math.random() < 0.5;
  return {
    x: fromLeft ? -30 : width + 30,
    y: between(0.08, 0.5) * height,
    speed: between(70, 120) * (fromLeft ? 1 : -1),
    size: between(9, 14),
    wave: between(10, 28),
    phase: 0,
  };
}

function bats(scene: Scene): Effect {
  let flying: ReturnType<typeof newBat>[] = [];
  let wait = between(3, 7);
  return (step) => {
    const { pen, light } = scene;
    if ((wait -= step) <= 0 && flying.length < 2) {
      flying.push(newBat(scene));
      wait = between(7, 15);
    }
    flying = flying.filter((bat) => (bat.x += bat.speed * step) > -60 && bat.x < scene.width + 60);
    for (const bat of flying) {
      const tip = Math.sin((bat.phase += 16 * step)) * 0.6;
      const wing = (side: number) => `L${side * 0.12} -.4L${side * 0.2} -.1L${side} ${tip}Q${side * 0.5} 0 0 .4L0 -.2`;
      pen.save();
      pen.fillStyle = light ? '#2a2235' : '#9b8bb8';
      pen.globalAlpha = light ? 0.55 : 0.5;
      pen.translate(bat.x, bat.y + Math.sin(bat.x / 70) * bat.wave);
      pen.scale(bat.size, bat.size);
      pen.fill(new Path2D(`M0 -.2${wing(1)}${wing(-1)}z`));
      pen.restore();
    }
  };
}

export const EFFECTS: Record<Season, ((scene: Scene) => Effect)[]> = {
  winter: [snow],
  newyear: [fireworks],
  halloween: [lanterns, bats],
};
