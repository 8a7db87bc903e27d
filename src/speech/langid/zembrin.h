/* Names the language of a stretch of sound.
 *
 *   LidModel* model = zembrin_load(image, size);  // the content of zembrin.bin, which may then be
 * freed float* likely = malloc(zembrin_num_languages(model) * sizeof(float)); if
 * (zembrin_predict(model, samples, count, 16000, 0, likely) == 0) {
 *     // zembrin_language(model, i) is spoken with a probability of likely[i].
 *   }
 *   zembrin_free(model);
 *
 * It takes two seconds of speech to be of use; what follows the first 30 seconds isn't heard.
 *
 * Samples are mono, -1 to 1, with 16000 or else 1000 to 768000 of them a second. Functions that
 * return an int answer 0, or -1 and leave `out` as it was: a pointer is null, the rate is another,
 * or memory is short. Any number of threads may use a model at once, except while one of them sets
 * its threads or frees it. */
#ifndef ZEMBRIN_H
#define ZEMBRIN_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct LidModel LidModel;

/* Null when this is no sound image, or memory is short. */
LidModel* zembrin_load(const uint8_t* image, size_t size);
void zembrin_free(LidModel* model);

uint32_t zembrin_num_languages(const LidModel* model);
/* The code of a language, such as "en", which lives as long as the model. Null behind the last one.
 */
const char* zembrin_language(const LidModel* model, uint32_t index);

/* Writes a probability for each language; together they are 1. With `full_window` the network hears
 * 30 seconds, with silence behind the sound. That takes longer, and is how most models were
 * trained. */
int zembrin_predict(const LidModel* model, const float* samples, size_t count, uint32_t rate,
                    int full_window, float* out);

/* The same, to the last bit, on as many threads as were set. */
int zembrin_predict_parallel(const LidModel* model, const float* samples, size_t count,
                             uint32_t rate, int full_window, float* out);
/* The caller's own thread is one of them. At first it is the only one, as with 0 and 1. */
void zembrin_set_threads(LidModel* model, uint32_t threads);

/* For whoever knows what languages are possible: `codes`, such as "en,pt-BR". The others'
 * probabilities go to a possible one that is close to them or, without any, to the language "other"
 * if the model has it. Where `codes` names none of the model's languages, all stays as it is. */
int zembrin_restrict(const LidModel* model, const float* probabilities, const char* codes,
                     float* out);

/* What the network hears of the first 30 seconds: for each of its bands 3000 levels, one every 10
 * ms. */
int zembrin_log_mel(const LidModel* model, const float* samples, size_t count, uint32_t rate,
                    float* out);

#ifdef __cplusplus
}
#endif

#endif
