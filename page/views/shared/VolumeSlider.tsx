import { useState } from 'react';
import { gainToPercent, gainToSlider, percentLabel, sliderToGain } from '../../services/audio/client-audio';
import { Slider } from '../../ui';

interface Props {
  label: string;
  hint?: string;
  percent: number;
  onChange(percent: number): void;
}

/** How loud somebody is played here, on a scale of decibels. */
export function VolumeSlider({ percent, onChange, ...texts }: Props) {
  // Several of its places give the same whole percents: led back from those alone, it would not move on by the keys.
  const [place, setPlace] = useState(100);
  const isThere = gainToPercent(sliderToGain(place)) === percent;
  return (
    <Slider
      {...texts}
      max={200}
      value={isThere ? place : Math.max(0, Math.round(gainToSlider(percent / 100)))}
      valueText={percentLabel(isThere ? 100 * sliderToGain(place) : percent)}
      onChange={(to) => {
        setPlace(to);
        onChange(gainToPercent(sliderToGain(to)));
      }}
    />
  );
}
